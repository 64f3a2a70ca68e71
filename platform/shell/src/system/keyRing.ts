import { join } from "node:path";
import { findProgram } from "./findProgram.js";
import { runProgram } from "./runProgram.js";

/** For a question that asks nothing of the user. */
const ANSWER_MS = 5_000;

/** What the desktop keeps for the user's account, as far as one entry goes. */
export interface KeyRing {
  /**
   * Null when there is no key ring, it stays locked or has no such entry. Waits for a user who unlocks it; fails, with
   * a reason for people, when nobody answers at all.
   */
  lookup(): Promise<string | null>;
  store(secret: string): Promise<void>;
}

/** The key ring of this platform; `folder` is for Windows, which seals a file instead of keeping an entry. */
export function createKeyRing(folder: string, environment: NodeJS.ProcessEnv): KeyRing {
  const { probe, lookup, store } = COMMANDS[process.platform]?.(folder) ?? LINUX;

  async function requireAnswer([program = "", ...args]: string[]): Promise<void> {
    if (!findProgram([program], environment)) return;
    const { code } = await runProgram(program, args, { environment, timeoutMs: ANSWER_MS });
    if (code === null) throw new Error("the desktop's key ring doesn't answer.");
  }

  return {
    async lookup() {
      if (probe) await requireAnswer(probe);
      const { code, output } = await runProgram(lookup[0]!, lookup.slice(1), { environment });
      return (code === 0 && output.toString().trim()) || null;
    },
    async store(secret) {
      const { program, args, input } = store(secret);
      await runProgram(program, args, { environment, input });
    },
  };
}

interface Commands {
  /** Answers at once, also while the key ring is locked. */
  probe?: string[];
  lookup: string[];
  /** The secret goes through the input: other users can read the arguments of a program. */
  store(secret: string): { program: string; args: string[]; input: string };
}

const ENTRY = ["application", "vantorel", "purpose", "secret-store"];
const LINUX: Commands = {
  probe: ["secret-tool", "search", ...ENTRY],
  lookup: ["secret-tool", "lookup", ...ENTRY],
  store: (input) => ({ program: "secret-tool", args: ["store", "--label=Vantorel", ...ENTRY], input }),
};

const COMMANDS: Partial<Record<NodeJS.Platform, (folder: string) => Commands>> = {
  darwin: () => ({
    lookup: ["security", "find-generic-password", "-s", "Vantorel", "-a", "secret-store", "-w"],
    store: (secret) => ({
      program: "security",
      args: ["-i"],
      input: `add-generic-password -s Vantorel -a secret-store -w ${secret}\n`,
    }),
  }),
  win32(folder) {
    const file = `'${join(folder, "sealed-key").replaceAll("'", "''")}'`;
    const powershell = ["-NoProfile", "-Command"];
    const read = `[Net.NetworkCredential]::new('', (Get-Content ${file} | ConvertTo-SecureString)).Password`;
    const write = `[Console]::In.ReadToEnd() | ConvertTo-SecureString -AsPlainText -Force | ConvertFrom-SecureString | Set-Content ${file}`;
    return {
      lookup: ["powershell", ...powershell, read],
      store: (input) => ({ program: "powershell", args: [...powershell, write], input }),
    };
  },
};
