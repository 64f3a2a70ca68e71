/** Runs in every application window before its page, and gives the page its bridge. */
import { openScope } from "@vantorel/shell/window/windowScope";
import { createWindowBridge } from "./windowBridge.js";

const { publish, ...scope } = openScope(__shell);
const bridge = createWindowBridge(scope, __shell.platform);
for (const [name, members] of Object.entries(bridge)) publish(name, members);
