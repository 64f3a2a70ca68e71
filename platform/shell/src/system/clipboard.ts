import type { Clipboard } from "../types.js";
import { findProgram } from "./findProgram.js";
import { isPngPicture } from "./pngPicture.js";
import { runProgram } from "./runProgram.js";

/** The program that holds the clipboard's content may hang; then there is nothing to paste. */
const TIMEOUT_MS = 10_000;

/** As long as the picture of a large screen may get. What is longer is no more there than what can't be read. */
const MAX_READ_BYTES = 64 * 1024 * 1024;

const PNG = "image/png";
const FILE_LIST = "text/uri-list";

/** The command lines that reach the clipboard of a desktop. Writers take the content as their input. */
interface ClipboardTool {
  /** Prints one format a line. */
  formats: string[];
  read(format: string): string[];
  write(format: string): string[];
  /** The format of plain text. */
  text: string;
}

const X11: ClipboardTool = {
  formats: ["xclip", "-selection", "clipboard", "-t", "TARGETS", "-o"],
  read: (format) => ["xclip", "-selection", "clipboard", "-t", format, "-o"],
  write: (format) => ["xclip", "-selection", "clipboard", "-t", format, "-i"],
  text: "UTF8_STRING",
};

const WAYLAND: ClipboardTool = {
  formats: ["wl-paste", "--list-types"],
  read: (format) => ["wl-paste", "--no-newline", "--type", format],
  write: (format) => ["wl-copy", "--type", format],
  text: "text/plain;charset=utf-8",
};

const osascript = (...lines: string[]) => ["osascript", ...lines.flatMap((line) => ["-e", line])];
const MAC: ClipboardTool = {
  formats: [
    "sh",
    "-c",
    `osascript -e 'clipboard info' | grep -q PNGf && echo ${PNG}; echo ${FILE_LIST}; echo text/plain`,
  ],
  read(format) {
    if (format === PNG)
      return [
        "sh",
        "-c",
        "osascript -e 'the clipboard as «class PNGf»' | sed 's/.*PNGf//; s/».*//' | xxd -r -p",
      ];
    if (format === FILE_LIST) return osascript('"file://" & POSIX path of (the clipboard as «class furl»)');
    return ["pbpaste"];
  },
  write: (format) =>
    format === PNG
      ? [
          "sh",
          "-c",
          `f=$(mktemp) && cat >"$f" && osascript -e "set the clipboard to (read POSIX file \\"$f\\" as «class PNGf»)"; rm -f "$f"`,
        ]
      : ["pbcopy"],
  text: "text/plain",
};

const powershell = (script: string) => [
  "powershell",
  "-NoProfile",
  "-STA",
  "-Command",
  `Add-Type -AssemblyName System.Windows.Forms, System.Drawing; $in = [Console]::OpenStandardInput(); $out = [Console]::OpenStandardOutput(); $c = [Windows.Forms.Clipboard]; ${script}`,
];
const WINDOWS: ClipboardTool = {
  formats: powershell(
    `$c::GetDataObject().GetFormats(); if ($c::ContainsText()) { 'text/plain' }; if ($c::ContainsImage()) { '${PNG}' }; if ($c::ContainsFileDropList()) { 'FileNameW' }`,
  ),
  read(format) {
    if (format === PNG)
      return powershell(
        "$m = New-Object IO.MemoryStream; $c::GetImage().Save($m, [Drawing.Imaging.ImageFormat]::Png); $m.WriteTo($out)",
      );
    const text =
      format === "FileNameW"
        ? "[Text.Encoding]::Unicode.GetBytes(($c::GetFileDropList() -join [char]0))"
        : "[Text.Encoding]::UTF8.GetBytes($c::GetText())";
    return powershell(`$b = ${text}; $out.Write($b, 0, $b.Length)`);
  },
  write: (format) =>
    powershell(
      format === PNG
        ? "$c::SetImage([Drawing.Image]::FromStream($in))"
        : "$c::SetText((New-Object IO.StreamReader($in, [Text.Encoding]::UTF8)).ReadToEnd())",
    ),
  text: "text/plain",
};

function chooseTool(environment: NodeJS.ProcessEnv): ClipboardTool {
  if (process.platform === "win32") return WINDOWS;
  if (process.platform === "darwin") return MAC;
  return environment.WAYLAND_DISPLAY && findProgram(["wl-paste"], environment) ? WAYLAND : X11;
}

/** The clipboard of the desktop, through its own programs. What was written outlives the application. */
export function createClipboard(environment: NodeJS.ProcessEnv): Clipboard {
  const tool = chooseTool(environment);

  async function run([program = "", ...args]: string[], input?: string | Uint8Array): Promise<Buffer | null> {
    // The writer leaves a child behind that serves the content to other programs.
    const options = input === undefined ? {} : { input, ignoreOutput: true };
    const { code, output } = await runProgram(program, args, {
      environment,
      timeoutMs: TIMEOUT_MS,
      maxOutputBytes: MAX_READ_BYTES,
      ...options,
    });
    return code === 0 ? output : null;
  }
  const read = async (format: string) => (await run(tool.read(format))) ?? Buffer.alloc(0);
  const formats = async () => ((await run(tool.formats))?.toString() ?? "").split(/\r?\n/).filter(Boolean);
  async function write(format: string, content: string | Uint8Array): Promise<void> {
    if ((await run(tool.write(format), content)) === null) throw new Error("The clipboard can't be written.");
  }
  return {
    formats,
    read,
    // Asked for a text, some programs give out the bytes of the picture that they have.
    readText: async () => ((await formats()).includes(tool.text) ? (await read(tool.text)).toString() : ""),
    writeText: (text) => write(tool.text, text),
    async readPng() {
      if (!(await formats()).includes(PNG)) return null;
      const png = await read(PNG);
      return png.length > 0 ? png : null;
    },
    async writePng(png) {
      if (!(await isPngPicture(png))) return false;
      await write(PNG, png);
      return true;
    },
  };
}
