import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { DevTools } from "@vantorel/shell/browser/devTools";
import { chromiumPath } from "@vantorel/testing";

/** A window of the browser, as far as measurements need it. */
export interface BareWindow {
  /** What the script gives, awaited. */
  run<Value>(script: string): Promise<Value>;
  press(letter: string): Promise<void>;
}

/**
 * A browser that is left alone. Drivers for tests have each message of a page's sockets reported to them, which takes many
 * times as long as to send it.
 */
export class BareBrowser {
  private constructor(
    readonly devTools: DevTools,
    readonly close: () => Promise<void>,
  ) {}

  static async start(profile: string): Promise<BareBrowser> {
    const flags = ["--headless=new", "--no-sandbox", "--disable-gpu", "--disable-background-networking"];
    const child = spawn(
      chromiumPath(),
      [...flags, "--remote-debugging-pipe", "--no-startup-window", `--user-data-dir=${profile}`],
      { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
    );
    const devTools = new DevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
    return new BareBrowser(devTools, async () => {
      const ended = once(child, "exit");
      await devTools.send("Browser.close").catch(() => {}); // it may be faster than its answer
      await ended;
    });
  }

  /** Windows of the same computer share their storage. */
  createComputer = async (): Promise<string> =>
    (await this.devTools.send<{ browserContextId: string }>("Target.createBrowserContext")).browserContextId;

  /** `first`: a script that runs before those of the page. */
  async open(
    computer: string,
    url: string,
    size: readonly [number, number],
    first = "",
  ): Promise<BareWindow> {
    const [width, height] = size;
    const place = { browserContextId: computer, url: "about:blank", width, height, newWindow: true };
    const { targetId } = await this.devTools.send<{ targetId: string }>("Target.createTarget", place);
    const { sessionId } = await this.devTools.send<{ sessionId: string }>("Target.attachToTarget", {
      targetId,
      flatten: true,
    });
    const send = <Result>(method: string, params: object = {}) =>
      this.devTools.send<Result>(method, params, sessionId);
    await send("Emulation.setFocusEmulationEnabled", { enabled: true });
    await send("Page.enable");
    await send("Page.addScriptToEvaluateOnNewDocument", { source: first });
    await send("Page.navigate", { url });
    return {
      async run<Value>(expression: string) {
        const options = { expression, awaitPromise: true, returnByValue: true };
        const answer = await send<{ result: { value: Value }; exceptionDetails?: object }>(
          "Runtime.evaluate",
          options,
        );
        if (answer.exceptionDetails) throw new Error(JSON.stringify(answer.exceptionDetails));
        return answer.result.value;
      },
      async press(text) {
        await send("Input.dispatchKeyEvent", { type: "keyDown", text, key: text });
        await send("Input.dispatchKeyEvent", { type: "keyUp", key: text });
      },
    };
  }
}
