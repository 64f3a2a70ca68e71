import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { Dialogs, Question, ShellWindow } from "../types.js";
import { runProgram } from "./runProgram.js";

export interface DialogOptions {
  /** With a language in which names of files can be read and told. */
  environment(): NodeJS.ProcessEnv;
  log(text: string): void;
  /** The title where the caller gives none. */
  applicationName(): string;
  /** Called with the process that shows a dialog, to bring its window in front of this one or of all. */
  bringToFront(processId: number, parent: ShellWindow | null): void;
  /** Aborted when the application ends: a question that nobody waits for goes with it, an error stays. */
  ending: AbortSignal;
  /** Aborted when the page that this window shows now has gone: nobody waits for its files any more. */
  pageGone(window: ShellWindow): AbortSignal;
}

export interface ShellDialogs extends Dialogs {
  /** Path of the file that the user chooses, or null. Only on Linux. */
  open(parent: ShellWindow, title: string): Promise<string | null>;
}

/**
 * Dialogs of the desktop, through its own programs. Without such a program an error still reaches the log, and
 * a question is answered with its cancel button.
 */
export function createDialogs({
  environment,
  log,
  applicationName,
  bringToFront,
  ending,
  pageGone,
}: DialogOptions): ShellDialogs {
  /** Where the next file to open is looked for. */
  let lastFolder = homedir();
  const run = (
    program: string,
    args: string[],
    { parent = null, signal }: { parent?: ShellWindow | null; signal?: AbortSignal } = {},
  ) =>
    runProgram(program, args, {
      environment: environment(),
      signal,
      started: (id) => bringToFront(id, parent),
    });
  const chosen = (output: Buffer) => output.toString().replace(/\r?\n$/, "");

  return {
    async error(title, text) {
      log(`${title}: ${text}`);
      if (process.platform === "darwin")
        await run("osascript", ["-e", `display alert ${quote(title)} message ${quote(text)} as critical`]);
      else if (process.platform === "win32") await run("msg", ["*", `${title}\n\n${text}`]);
      else await run("zenity", ["--error", "--no-markup", `--title=${title}`, `--text=${text}`]);
    },

    async ask({ title, message, detail, buttons, cancel, isCareful = false }: Question) {
      const text = detail ? `${message}\n\n${detail}` : message;
      const heading = title || applicationName();
      if (process.platform === "darwin") {
        const list = `{${buttons.map(quote).join(", ")}}`;
        const preset = isCareful ? ` default button ${quote(buttons[cancel]!)}` : "";
        const script = `button returned of (display dialog ${quote(text)} with title ${quote(heading)} buttons ${list}${preset})`;
        const { output } = await run("osascript", ["-e", script], { signal: ending });
        return buttonIndex(buttons, chosen(output), cancel);
      }
      const accept = buttons.findIndex((_label, index) => index !== cancel);
      const others = buttons.filter((_label, index) => index !== cancel && index !== accept);
      const args = [
        "--question",
        "--no-markup",
        `--title=${heading}`,
        `--text=${text}`,
        `--ok-label=${buttons[accept]}`,
        `--cancel-label=${buttons[cancel]}`,
        ...(isCareful ? ["--default-cancel"] : []),
        ...others.map((label) => `--extra-button=${label}`),
      ];
      const { code, output } = await run("zenity", args, { signal: ending });
      return code === 0 ? accept : buttonIndex(buttons, chosen(output), cancel);
    },

    async save(parent, title, name) {
      const signal = AbortSignal.any([ending, pageGone(parent)]);
      if (process.platform === "darwin") {
        const script = `POSIX path of (choose file name with prompt ${quote(title)} default name ${quote(name)})`;
        const { code, output } = await run("osascript", ["-e", script], { signal });
        return code === 0 ? chosen(output) : null;
      }
      const folder = (await runProgram("xdg-user-dir", ["DOWNLOAD"], { environment: environment() })).output;
      const args = [
        "--file-selection",
        "--save",
        "--confirm-overwrite",
        `--title=${title}`,
        `--filename=${join(chosen(folder) || homedir(), name)}`,
      ];
      const { code, output } = await run("zenity", args, { parent, signal });
      if (code === 0) return chosen(output);
      if (code === CANCELLED || signal.aborted) return null;
      throw new Error("Please install zenity: it shows the dialog that asks where to save.");
    },

    async open(parent, title) {
      const signal = AbortSignal.any([ending, pageGone(parent)]);
      const args = ["--file-selection", `--title=${title}`, `--filename=${lastFolder}/`];
      const { code, output } = await run("zenity", args, { parent, signal });
      if (code !== 0) return null;
      const path = chosen(output);
      lastFolder = dirname(path);
      return path;
    },
  };
}

/** Exit code of zenity. */
const CANCELLED = 1;

/** A text of the macOS script language. */
const quote = (text: string) => `"${text.replace(/["\\]/g, "\\$&")}"`;

const buttonIndex = (buttons: readonly string[], label: string, cancel: number) => {
  const index = buttons.indexOf(label);
  return index < 0 ? cancel : index;
};
