/** Runs in every application window before its page, and gives the page its bridge. */
import { createWindowBridge } from "@vantorel/renderer/bridge/desktopBridge";
import { openScope } from "@vantorel/shell/window/windowScope";

const { publish, ...scope } = openScope(__shell);
const bridge = createWindowBridge(scope, __shell.platform);
for (const [name, members] of Object.entries(bridge)) publish(name, members);
