/*
 * Checks what the shell does with the desktop and the disk: clipboard, dialogs, the PNG check,
 * sealed secrets and the key behind them. One shell with a display of its own serves the clipboard
 * and dialog tests; a hand presses keys and clicks on that display as a user would, while the
 * dialog's promise is still open. The tests of pictures, sealing and the key mostly call the
 * modules directly, with a key ring in memory or a recording file system in place of the real
 * ones.
 */
import { execFile } from "node:child_process";
import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { deflateSync } from "node:zlib";
import { type FileSystem, realFileSystem } from "@vantorel/files";
import { temporaryFolder } from "@vantorel/testing";
import { type Hand, handAt } from "@vantorel/testing/hand";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { loadAccountKey } from "../src/system/accountKey.js";
import { ensureUtf8 } from "../src/system/ensureUtf8.js";
import { createKeyRing, type KeyRing } from "../src/system/keyRing.js";
import { isPngPicture } from "../src/system/pngPicture.js";
import { runProgram } from "../src/system/runProgram.js";
import { createSecretStore } from "../src/system/secretStore.js";
import { openShell, type TestShell } from "./openShell.js";
import { htmlPage, PAGE, windowOptions } from "./pages.js";
import { pngPicture } from "./pngPicture.js";

let opened: TestShell;
beforeAll(async () => {
  opened = await openShell();
});
afterAll(() => opened.close());

describe("clipboard", () => {
  test("text and pictures come back as they were written", async () => {
    const { clipboard } = opened.shell;
    // This holds only while nothing has been written yet, so it must stay ahead of every write to
    // this shell's clipboard.
    expect([await clipboard.formats(), await clipboard.readText(), await clipboard.readPng()]).toEqual([
      [],
      "",
      null,
    ]);
    await clipboard.writeText("Grüße €\n\n");
    await expect.poll(clipboard.readText).toBe("Grüße €\n\n"); // the writer's child takes over a moment later
    const png = pngPicture({ width: 3, height: 2 });
    expect(await clipboard.writePng(png)).toBe(true);
    // While there is no picture, null becomes an empty buffer, so the poll tries again instead of
    // failing on it.
    await expect.poll(async () => Buffer.from((await clipboard.readPng()) ?? [])).toEqual(png);
    // Writing the picture has replaced the text, not joined it.
    expect(await clipboard.readText()).toBe("");
  });

  test("what is no picture leaves the clipboard alone", async () => {
    await opened.shell.clipboard.writeText("kept");
    expect(await opened.shell.clipboard.writePng(Buffer.from("no picture"))).toBe(false);
    await expect.poll(opened.shell.clipboard.readText).toBe("kept");
  });

  test("a program that prints without an end is ended", async () => {
    const options = { environment: process.env, maxOutputBytes: 1000 };
    // As sh still has true to run, it stays and yes becomes its child, so the endless output comes
    // from below the program that was started. A null code means that it didn't exit by itself.
    expect(await runProgram("sh", ["-c", "yes; true"], options)).toMatchObject({ code: null });
  });
});

describe("dialogs", () => {
  let hand: Hand;
  beforeAll(() => {
    // Can't be done where hand is declared: the display exists only after the outer hook has
    // opened the shell.
    hand = handAt(opened.display!.name);
  });
  const comesToFront = (title: string) => expect.poll(() => hand.hasKeyboard(title)).toBe(true);
  /** Dialogs with this title that are open. */
  const find = async (title: string) => {
    const env = { ...process.env, DISPLAY: opened.display!.name };
    const { stdout } = await promisify(execFile)("wmctrl", ["-l"], { env });
    // wmctrl prints one line for each window with the title at its end, so comparing the end is
    // enough.
    return stdout.split("\n").filter((line) => line.endsWith(title));
  };

  test("a question is answered with the index of its button", async () => {
    const question = { message: "Ready.", detail: "", buttons: ["Later", "Restart"], cancel: 0 };
    // Return picks "Restart", index 1, in an ordinary question but "Later", index 0, in a careful
    // one. Escape gives the cancel index.
    for (const [key, answer, isCareful] of [
      ["Return", 1, false],
      ["Escape", 0, false],
      ["Return", 0, true],
    ] as const) {
      // A title of its own for each case keeps the keys from going to the dialog of the case
      // before.
      const title = `Question for ${key}, ${answer}`;
      // ask settles only once a button is chosen, so the key must be pressed while it is pending;
      // awaiting one after the other would hang.
      const [chosen] = await Promise.all([
        opened.shell.dialogs.ask({ ...question, title, isCareful }),
        hand.do(title, "key", key),
      ]);
      expect(chosen).toBe(answer);
    }
  });

  test("saving gives the path that was chosen, or null", async () => {
    const { shell } = opened;
    const window = shell.openWindow(windowOptions());
    await window.reveal();
    // Takes the first of the two results, the path; the second belongs to the hand.
    const save = async (title: string, key: string) =>
      (await Promise.all([shell.dialogs.save(window, title, "a b.png"), hand.do(title, "key", key)]))[0];
    expect(await save("Save here", "Return")).toMatch(/a b\.png$/);
    expect(await save("Save nowhere", "Escape")).toBeNull();
    window.close();
  });

  // Goes the user's whole way through the file dialog and reads the file back in the page. It
  // replaces the pages that the given shell serves, so a later test has to set its own. The folder
  // holds just this one file, which the keys below rely on.
  async function chooseFile(shell: TestShell["shell"], name: string): Promise<void> {
    const folder = await temporaryFolder();
    await writeFile(`${folder.path}/${name}`, "text");
    // The input covers the whole window, so a click can't miss it.
    shell.servePages(async () => htmlPage(`<input type="file" style="position: fixed; inset: 0">`));
    const window = shell.openWindow(windowOptions());
    await window.load(PAGE);
    await window.reveal();
    await hand.press(window, "input", "click", "--repeat", 2, 1); // asks once
    await hand.do("Open File", "type", `${folder.path}/`);
    await hand.do("Open File", "key", "Tab", "Return"); // adds the name of the only file: the keyboard lacks some letters
    // Gives undefined while no file is chosen, so the poll goes on until both name and content are
    // there.
    const chosen = `(([file]) => file?.text().then((text) => [file.name, text]))(document.querySelector("input").files)`;
    await expect.poll(() => window.evaluate(chosen)).toEqual([name, "text"]);
    // The second click of the pair must not have left another dialog behind.
    expect(await find("Open File")).toEqual([]);
    window.close();
    await folder.remove();
  }

  // The name holds a bar and a line break, so a list of paths that is split at either would give a
  // wrong name.
  test("a file that is chosen with Enter reaches the page", () => chooseFile(opened.shell, "a|b\nc.txt"));

  test("a dialog about a file goes with the page that asks for it", async () => {
    const { shell } = opened;
    shell.servePages(async () => htmlPage(""));
    const window = shell.openWindow(windowOptions({ mayNavigate: () => true }));
    await window.load(PAGE);
    await window.reveal();
    // Closing must come last, as the reload still needs the window.
    const ends: [string, () => unknown][] = [
      ["Loaded anew", () => window.evaluate("location.reload()")],
      ["Closed", () => window.close()],
    ];
    for (const [title, end] of ends) {
      const saved = shell.dialogs.save(window, title, "a.png");
      // The dialog has to be open before its page goes; otherwise the test would only show that a
      // late request is refused.
      await comesToFront(title);
      await end();
      expect(await saved).toBeNull();
      await expect.poll(() => find(title)).toEqual([]);
    }
    // The window is closed by now, so this must answer by itself: no hand touches the dialog.
    expect(await shell.dialogs.save(window, "Too late", "a.png")).toBeNull();
  });

  test("a dialog that still asks where to save ends with the application", async () => {
    // A second shell on the first one's display, so that the hand and find reach its dialogs, and
    // closing it leaves the shared shell running.
    const { shell, close } = await openShell({
      environment: { ...process.env, DISPLAY: opened.display!.name },
    });
    const window = shell.openWindow(windowOptions());
    await window.reveal();
    const saved = shell.dialogs.save(window, "Save too late", "a.png");
    await comesToFront("Save too late");
    // Closing comes before the promise is awaited, since nothing else would settle it.
    await close();
    expect(await saved).toBeNull();
    await expect.poll(() => find("Save too late")).toEqual([]);
  });

  test("texts beyond ASCII are shown and read where the user's language isn't installed", async () => {
    // LC_ALL overrides the other locale variables, and plain C isn't a UTF-8 locale.
    const environment = { ...process.env, DISPLAY: opened.display!.name, LC_ALL: "C" };
    const { shell, close } = await openShell({ environment });
    const title = "Grüße";
    const question = { title, message: "日本", detail: "", buttons: ["Später", "Jetzt"], cancel: 0 };
    expect((await Promise.all([shell.dialogs.ask(question), hand.do(title, "key", "Return")]))[0]).toBe(1);

    const window = shell.openWindow(windowOptions());
    await window.reveal();
    // The proposed name is selected first, so what is entered next replaces it.
    const saved = shell.dialogs.save(window, "Save", "a.png");
    // By its number: the keyboard has no such letter, and for a key that is lent to it the dialog may be too late.
    await hand.do("Save", "key", "ctrl+a", "ctrl+shift+u", "f", "c", "space");
    await hand.do("Save", "type", ".png");
    await hand.do("Save", "key", "Return");
    // Code point FC is ü. The slash right before it shows that nothing of the proposed a.png is
    // left.
    expect(await saved).toMatch(/\/ü\.png$/);
    await chooseFile(shell, "Grüße 日本.txt");
    await close();
  });

  test("the user's own language stays, also where it isn't installed", async () => {
    const { PATH } = process.env;
    const installed = { PATH, LC_ALL: "C.UTF-8" };
    // toBe compares identity: an environment that already fits is handed back as the same object,
    // not a copy.
    expect(await ensureUtf8(installed)).toBe(installed);
    // The locale is missing here, yet LANGUAGE still names it, so the choice of language isn't
    // lost.
    expect(await ensureUtf8({ PATH, LANG: "xx_XX.UTF-8" })).toMatchObject({ LANGUAGE: "xx_XX.UTF-8" });
  });
});

describe("pictures", () => {
  const png = pngPicture({ width: 5, height: 5 });
  // Flips the lowest bit of one byte in a copy, because all cases share png.
  const changed = (at: number) => {
    const copy = Buffer.from(png);
    copy[at]! ^= 1;
    return copy;
  };
  // At three bytes a pixel, a 5 by 5 picture inflates to 5 rows of 1 filter byte and 15 colour
  // bytes, 80 in all. So 79 is one too few, a million far too many, and 80 nines have the right
  // length but a filter type that PNG doesn't define, as its types end at 4. The signature and the
  // IHDR chunk take 33 bytes, so the bit at 45 is flipped behind them and the header stays intact.
  test.each([
    ["with colour", png, true],
    ["interlaced", pngPicture({ width: 5, height: 5, interlaced: true }), true],
    ["cut", png.subarray(0, -1), false],
    ["with a flipped bit", changed(45), false],
    [
      "with fewer pixels than it says",
      pngPicture({ width: 5, height: 5, pixels: deflateSync(Buffer.alloc(79)) }),
      false,
    ],
    [
      "with more pixels than it says",
      pngPicture({ width: 5, height: 5, pixels: deflateSync(Buffer.alloc(1e6)) }),
      false,
    ],
    [
      "with an unknown filter",
      pngPicture({ width: 5, height: 5, pixels: deflateSync(Buffer.alloc(80, 9)) }),
      false,
    ],
    ["without any size", pngPicture({ width: 0, height: 5 }), false],
  ])("a picture %s", async (_name, bytes, valid) => {
    expect(await isPngPicture(bytes)).toBe(valid);
  });
});

describe("secret store", () => {
  test("seals texts that no other key and no changed byte opens", () => {
    const store = createSecretStore(() => Buffer.alloc(32, 1));
    const sealed = store.encryptString("ключ 🔑");
    expect(store.decryptString(sealed)).toBe("ключ 🔑");
    // Sealing the same text twice must give different bytes, so equal secrets can't be told by
    // comparing them.
    expect(store.encryptString("ключ 🔑")).not.toEqual(sealed);
    expect(() => createSecretStore(() => Buffer.alloc(32, 2)).decryptString(sealed)).toThrow();
    // Goes through every position, so no part of the sealed form, whatever it holds, may change
    // unnoticed.
    for (let i = 0; i < sealed.length; i++) {
      const changed = Uint8Array.from(sealed);
      changed[i]! ^= 1;
      expect(() => store.decryptString(changed)).toThrow();
    }
    expect(() => store.decryptString(sealed.subarray(0, 20))).toThrow();
  });

  test("without a key it says so and seals nothing", () => {
    const store = createSecretStore(() => null);
    expect(store.isEncryptionAvailable()).toBe(false);
    // It must throw rather than hand back the text unsealed.
    expect(() => store.encryptString("text")).toThrow();
  });

  test("the shell keeps the key outside the application data and tells where", async () => {
    expect(opened.shell.secrets.isEncryptionAvailable()).toBe(true);
    // The place of the key has to be the first thing the shell logs.
    expect(opened.logged[0]).toContain(`${opened.folder}/configuration/secret-store`);
    const home = await temporaryFolder();
    // Both variables name the same folder, so nothing is written to the real home of whoever runs
    // the tests.
    const environment = { ...process.env, XDG_DATA_HOME: home.path, XDG_CONFIG_HOME: home.path };
    // The two undefined entries are passed on purpose: they override the folders that would
    // otherwise be given, so the shell has to find its own from the environment.
    const places = { headless: true, environment, userData: undefined, configuration: undefined };
    const { logged, close } = await openShell(places as object);
    expect(logged[0]).toContain(`${home.path}/vantorel-key/secret-store`);
    await close();
    await home.remove();
  });
});

describe("the user's key", () => {
  /** A key ring in memory; while `locked` it answers nothing. */
  function memoryKeyRing() {
    // Tests keep this object and change it later; the functions below read it at each call, so
    // locking takes effect at once.
    const ring = { secret: null as string | null, locked: false };
    const keyRing: KeyRing = {
      lookup: async () => (ring.locked ? null : ring.secret),
      store: async (secret) => {
        // A locked ring drops the secret without an error, so a caller can't tell from store alone
        // whether it was kept.
        if (!ring.locked) ring.secret = secret;
      },
    };
    return { ring, keyRing };
  }
  const load = (folder: string, keyRing: KeyRing, log: string[] = []) =>
    loadAccountKey({ folder, keyRing, mayUseFile: true, log: (text) => log.push(text) });

  test("lies in the key ring; a locked one makes it unreadable, never another", async () => {
    const folder = await temporaryFolder();
    const { ring, keyRing } = memoryKeyRing();
    const key = await load(folder.path, keyRing);
    expect(key).toHaveLength(32);
    // The file exists in this case too, but must not contain the secret that the ring holds.
    expect(await readFile(`${folder.path}/secret-store`, "utf8")).not.toContain(ring.secret);
    ring.locked = true;
    // A locked ring and an empty one both answer null. Making a new key here would leave
    // everything sealed with the old one unreadable, so loading has to fail instead.
    await expect(load(folder.path, keyRing)).rejects.toThrow("unlock");
    ring.locked = false;
    expect(await load(folder.path, keyRing)).toEqual(key);
    await folder.remove();
  });

  test("lies in a file of the user's own when there is no key ring, and stays there", async () => {
    const folder = await temporaryFolder();
    const { ring, keyRing } = memoryKeyRing();
    ring.locked = true;
    const log: string[] = [];
    // Two loads race in an empty folder; both must end up with the same key, or what one seals the
    // other couldn't open.
    const keys = await Promise.all([load(folder.path, keyRing, log), load(folder.path, keyRing, log)]);
    expect(keys[0]).toEqual(keys[1]);
    // The mask removes the file type bits and leaves the permissions: read and write for the
    // owner, nothing for others.
    expect((await stat(`${folder.path}/secret-store`)).mode & 0o777).toBe(0o600);
    expect(log[0]).toContain(folder.path);
    ring.locked = false;
    // The ring works now, but the key that is already in the file goes on being used.
    expect(await load(folder.path, keyRing)).toEqual(keys[0]);
    await writeFile(`${folder.path}/secret-store`, "damaged");
    // A damaged file is reported and not replaced by a fresh key.
    await expect(load(folder.path, keyRing)).rejects.toThrow("damaged");
    await folder.remove();
  });

  test("isn't put elsewhere because the key ring hangs", async () => {
    const programs = await temporaryFolder();
    // exec puts sleep in the place of the shell, so ending the started process ends the waiting
    // too. The path is absolute because PATH will hold only this folder.
    const hanging = `#!/bin/sh\nexec /bin/sleep 60`;
    await writeFile(`${programs.path}/secret-tool`, hanging, { mode: 0o755 });
    const keyRing = createKeyRing(programs.path, { PATH: programs.path });
    await expect(load(programs.path, keyRing)).rejects.toThrow("doesn't answer");
    // The same folder serves as the key's, so its listing shows that no key file was written as a
    // way out.
    expect(await readdir(programs.path)).toEqual(["secret-tool"]);
    await programs.remove();
  });

  test("is on the disk, with the folders that were made for it, before anything is sealed with it", async () => {
    const home = await temporaryFolder();
    const steps: string[] = [];
    // Passes everything on to the real file system and notes only links and syncs, each before it
    // is carried out.
    const recording: FileSystem = {
      ...realFileSystem,
      async link(from, to) {
        steps.push(`link ${to}`);
        await realFileSystem.link(from, to);
      },
      async open(path, flags, mode) {
        const file = await realFileSystem.open(path, flags, mode);
        // Bound beforehand, because the property is replaced in the next statement and the wrapper
        // still needs the real method.
        const sync = file.sync.bind(file);
        file.sync = async () => {
          // The flag wx creates a file that must not exist yet, which marks the draft; its name
          // isn't known here.
          steps.push(flags === "wx" ? "sync the draft" : `sync ${path}`);
          await sync();
        };
        return file;
      },
    };
    const folder = `${home.path}/new/vantorel`;
    const { keyRing } = memoryKeyRing();
    await loadAccountKey({ folder, keyRing, mayUseFile: true, log: () => {}, fileSystem: recording });
    // Innermost first. The home folder is included because it received the entry for new.
    const synced = [folder, `${home.path}/new`, home.path].map((path) => `sync ${path}`);
    // The draft is synced before the link gives it its final name, so that name can't lead to
    // half-written content after a crash. The folders follow, since a new entry lasts only once
    // its folder is synced.
    expect(steps).toEqual(["sync the draft", `link ${folder}/secret-store`, ...synced]);
    await home.remove();
  });
});
