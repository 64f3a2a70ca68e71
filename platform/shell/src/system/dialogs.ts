import type { Dialogs, Question } from "../types.js";
import { runProgram } from "./runProgram.js";

/**
 * Dialogs of the desktop, through its own programs. Without such a program an error still reaches `log`, and a
 * question is answered with its cancel button. `applicationName` is the title where the caller gives none.
 */
export function createDialogs(
  environment: NodeJS.ProcessEnv,
  log: (text: string) => void,
  applicationName: () => string,
): Dialogs {
  const run = (program: string, ...args: string[]) => runProgram(program, args, { environment });
  const chosen = (output: Buffer) => output.toString().replace(/\r?\n$/, "");

  return {
    async error(title, text) {
      log(`${title}: ${text}`);
      if (process.platform === "darwin")
        await run("osascript", "-e", `display alert ${quote(title)} message ${quote(text)} as critical`);
      else if (process.platform === "win32") await run("msg", "*", `${title}\n\n${text}`);
      else await run("zenity", "--error", "--no-markup", `--title=${title}`, `--text=${text}`);
    },

    async ask({ title, message, detail, buttons, cancel }: Question) {
      const text = detail ? `${message}\n\n${detail}` : message;
      const heading = title || applicationName();
      if (process.platform === "darwin") {
        const list = `{${buttons.map(quote).join(", ")}}`;
        const script = `button returned of (display dialog ${quote(text)} with title ${quote(heading)} buttons ${list})`;
        const { output } = await run("osascript", "-e", script);
        return buttonIndex(buttons, chosen(output), cancel);
      }
      // With --switch there are only our own buttons; zenity adds each one to the left of the last.
      const extra = buttons.map((label) => `--extra-button=${label}`).reverse();
      const { output } = await run(
        "zenity",
        "--question",
        "--no-markup",
        "--switch",
        `--title=${heading}`,
        `--text=${text}`,
        ...extra,
      );
      return buttonIndex(buttons, chosen(output), cancel);
    },

    async save(_parent, title, name) {
      if (process.platform === "darwin") {
        const script = `POSIX path of (choose file name with prompt ${quote(title)} default name ${quote(name)})`;
        const { code, output } = await run("osascript", "-e", script);
        return code === 0 ? chosen(output) : null;
      }
      const { code, output } = await run(
        "zenity",
        "--file-selection",
        "--save",
        "--confirm-overwrite",
        `--title=${title}`,
        `--filename=${name}`,
      );
      return code === 0 ? chosen(output) : null;
    },
  };
}

/** A text of the macOS script language. */
const quote = (text: string) => `"${text.replace(/["\\]/g, "\\$&")}"`;

const buttonIndex = (buttons: readonly string[], label: string, cancel: number) => {
  const index = buttons.indexOf(label);
  return index < 0 ? cancel : index;
};
