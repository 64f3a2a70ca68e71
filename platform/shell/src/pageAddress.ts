/**
 * The browser can't load a scheme of our own, so the pages of the application live at an address that only
 * interception answers: port 1 is forbidden to browsers, hence nobody else can own this origin. The
 * application sees `vantorel-app://app` instead.
 */
const HOST = "vantorel-app.localhost";
/** The origin that servers see when a page of the application connects to them. */
export const PAGE_ORIGIN = `http://${HOST}:1`;

/** The address as the application knows it; foreign and unreadable addresses stay as they are. */
export function toApplication(raw: string): string {
  if (!URL.canParse(raw)) return raw;
  const { protocol, hostname, port, username, password, pathname, search, hash } = new URL(raw);
  if (protocol !== "http:" || hostname !== HOST) return raw;
  const user = username || password ? `${username}:${password}@` : "";
  return `vantorel-app://${user}app${port === "1" ? "" : `:${port || 80}`}${pathname}${search}${hash}`;
}

/** The address under which the browser loads it. */
export const toBrowser = (address: string): string =>
  address.replace(/^vantorel-app:\/\/app(?=[/?#]|$)/, PAGE_ORIGIN);
