/** The application has a window for the board; a plain browser gets a page. */
export function openPinBoard(): void {
  const bridge = globalThis.nuvrelPinBoard;
  if (bridge) {
    bridge.open().catch((error) => console.error("Could not open the Vantorel Pin Board.", error));
    return;
  }
  const address = new URL(location.href);
  address.searchParams.set("view", "pinboard");
  window.open(address, "_blank", "noopener,noreferrer");
}
