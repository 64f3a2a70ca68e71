/*
 * Drives the real application as a child process and connects simulated phones to it, to check
 * pairing, shared writing, restarts and the handling of damaged data. The programs are built once
 * for all tests, while each test has its own data folder and port; starting again within a test
 * therefore finds what the last process left behind. Scripts sent to the window act through a user
 * object that is loaded anew at each start. Every process and phone is registered when it starts,
 * so that the cleanup reaches it even after a failed expectation.
 */
import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readFileSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { join } from "node:path";
import { Phone } from "@vantorel/phone";
import { GroupPhone, type GroupPhoneOptions, updateMemory } from "@vantorel/phone/groupPhone";
import { temporaryFolder } from "@vantorel/testing";
import { bundle, bundleForPage } from "@vantorel/testing/bundle";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { buildApplication } from "./support/application.js";
import { freePort } from "./support/freePort.js";
import { launchApplication } from "./support/launchApplication.js";
import { trustCloudRelay } from "./support/trustCloudRelay.js";

let program: Awaited<ReturnType<typeof temporaryFolder>>;
let folder: Awaited<ReturnType<typeof temporaryFolder>>;
let user: string;
let port: number;
const running = new Set<ChildProcess>();
const phones: (Phone | GroupPhone)[] = [];

beforeAll(async () => {
  program = await temporaryFolder();
  const support = join(import.meta.dirname, "support");
  // Only the first result is kept, the text of the script that acts as the user; the others leave
  // programs in the folder. The former application is the same source with its computer groups
  // replaced by a substitute.
  [user] = await Promise.all([
    bundleForPage(join(support, "page/user.ts"), "user"),
    buildApplication(program.path),
    bundle(join(support, "drivenApplication.ts"), "application", program.path),
    bundle(join(support, "drivenApplication.ts"), "formerApplication", program.path, {
      "computerGroups.js": join(support, "noComputerGroups.ts"),
    }),
  ]);
});
afterAll(() => program.remove());
beforeEach(async () => {
  folder = await temporaryFolder();
  port = await freePort();
});
afterEach(async () => {
  for (const phone of phones.splice(0)) await phone.close();
  // A child that has ended has already left the set, so this doesn't wait for an exit that was
  // long ago. The exit is reported later than the call to kill, so listening for it afterwards
  // misses nothing.
  for (const child of running) {
    child.kill("SIGKILL");
    await once(child, "exit");
  }
  await rm(folder.path, { recursive: true, force: true, maxRetries: 5 }); // the browser ends a moment later
});

function launch(environment?: NodeJS.ProcessEnv, name?: string) {
  const application = launchApplication(program.path, folder.path, port, environment, name);
  const { child } = application;
  running.add(child);
  child.once("exit", () => running.delete(child));
  return application;
}

/** Starts the application, whose scripts know the user from then on. */
async function start(environment?: NodeJS.ProcessEnv, name?: string) {
  const application = launch(environment, name);
  // The closing 0 makes the script result in a plain number instead of the user object.
  await application.run(`${user};globalThis.user = user;0`);
  return application;
}

async function switchOn(name: string, options: Partial<GroupPhoneOptions> = {}): Promise<GroupPhone> {
  const cloudRelayUrl = trustCloudRelay(folder.path, port);
  // The options come last, so a test can replace the name or the relay as well as add a memory.
  const phone = await GroupPhone.start({ name, cloudRelayUrl, ...options });
  phones.push(phone);
  return phone;
}

test("a window and phones write together, also after the application was killed", async () => {
  let { child, run } = await start();
  const near = await switchOn("Near");
  await near.pairByLink((await run<{ link: string }>("user.invite()")).link);
  await run("user.write('window ')");
  await expect.poll(() => near.document.live.text).toBe("window ");
  const far = await switchOn("Far");
  const { code } = await run<{ code: string }>("user.invite()");
  await Promise.all([far.pairByCode(code), run("user.press('Approve')")]);
  await far.write("phone ");
  await expect.poll(() => run("user.text()")).toBe("window phone ");
  await expect.poll(() => near.document.live.text).toBe("window phone ");

  // Nobody has heard of these words when the application ends.
  await run("user.write('last ')");
  // A kill leaves no chance to save or send anything, so the last words survive only if they were
  // stored while being written.
  child.kill("SIGKILL");
  await once(child, "exit");
  // Both phones write while the application is gone, so three sides hold words that the others
  // lack.
  await Promise.all([near.write("near "), far.write("far ")]);
  ({ run } = await start());
  // Reads run and the phones afresh at each poll; run was replaced by that of the new process just
  // before.
  const texts = async () => [await run("user.text()"), near.document.live.text, far.document.live.text];
  const words = async () =>
    (await texts()).map((text) => String(text).trim().split(" ").toSorted().join(" "));
  // The order in which the separate words are merged is not fixed, so they are compared sorted.
  await expect.poll(words).toEqual(Array.from({ length: 3 }, () => "far last near phone window"));
  // Sorting would hide different orders, so the unsorted texts must be identical too.
  expect(new Set(await texts()).size).toBe(1);
  expect([...near.failures, ...far.failures]).toEqual([]);
});

test("a phone that an earlier release has paired writes on in the group, and is a member of it once it is updated", async () => {
  let { child, run } = await start({}, "formerApplication");
  const former = await Phone.start({ name: "Former", cloudRelayUrl: trustCloudRelay(folder.path, port) });
  phones.push(former);
  await former.pairByLink((await run<{ link: string }>("user.invite()")).link);
  await run("user.write('before ')");
  await expect.poll(() => former.document.live.text).toBe("before ");
  // This process is asked to end and is not killed, and its exit is awaited, since the next one
  // uses the same folder and port.
  child.kill("SIGTERM");
  await once(child, "exit");

  // The current program opens the folder that the former one has filled, with the phone already
  // paired there.
  ({ child, run } = await start());
  const other = await switchOn("Other");
  await other.pairByLink((await run<{ link: string }>("user.invite()")).link);
  await expect.poll(() => former.status).toBe("online");
  former.write("former ");
  await expect.poll(() => other.document.live.text).toBe("before former ");
  await other.write("other ");
  await expect.poll(() => former.document.live.text).toBe("before former other ");

  // The memory for the updated phone is made from the old memory and the group's answer. The
  // former phone must still be open to ask for it, and is closed before its successor starts.
  const memory = updateMemory(former.memory, await former.askForGroup());
  former.close();
  const updated = await switchOn("Former", { memory });
  await expect.poll(() => updated.document.live.text).toBe("before former other ");
  await updated.write("updated");
  await expect.poll(() => run("user.text()")).toBe("before former other updated");
  await expect.poll(() => other.document.live.text).toBe("before former other updated");
});

test("a start whose port is taken ends with one sentence", async () => {
  const other = createServer().listen(port, "127.0.0.1");
  await once(other, "listening");
  const { child, said } = launch();
  // Waits for "close" and not "exit", because only then have the output streams ended and the
  // collected text is complete.
  expect(await once(child, "close")).toEqual([1, null]);
  // The dot matches no line break, so the message has to be a single line and the last one.
  expect(said.join("")).toMatch(new RegExp(`\nPort ${port} can't be used .* VANTOREL_PORT.*\n$`));
  other.close();
});

/** What stands for the dialog: its exit code is the user's answer. */
const answering = async (exitCode: number) => {
  // The folder is put first in the search path, so this script is found before any installed
  // program of that name. Exit code 0 stands for consent and 1 for refusal.
  await writeFile(join(folder.path, "zenity"), `#!/bin/sh\nexit ${exitCode}`, { mode: 0o755 });
  return { PATH: `${folder.path}:${process.env.PATH}` };
};

describe("an installation that can't read", () => {
  const readState = () => readFileSync(join(folder.path, "data/relay-state.json"), "utf8");
  let saved: string;
  beforeEach(async () => {
    const { child, run } = await start();
    await run("user.invite()"); // the relay knows the window
    await run("user.press('Use without pairing')");
    await run("user.write('typed')");
    child.kill("SIGTERM");
    await once(child, "exit");
    // Taken after the process has ended, so nothing can still be writing to it when it is compared
    // later.
    saved = readState();
  });

  test("its key says so, changes nothing unless the user wants it, and works again after a reset", async () => {
    // Without this file the stored identity can't be read any more, though the rest of the data is
    // intact.
    await rm(join(folder.path, "configuration/secret-store"));
    const kept = await start(await answering(1));
    expect(kept.said.join("")).toContain("This computer’s identity can’t be read.");
    await expect
      .poll(() => kept.run("document.body.textContent"))
      .toContain("Couldn’t load your saved connection. Restart Vantorel.");
    expect(await kept.run("JSON.stringify(localStorage)")).toContain("typed");
    kept.child.kill("SIGTERM");
    await once(kept.child, "exit");
    // After a refusal the relay's file must be the same to the letter, even though the application
    // ran and ended in between.
    expect(readState()).toBe(saved);

    // Its output closes with that of the process that takes over, which ends at once for want of input.
    await once(launch(await answering(0)).child, "close");
    const { run } = await start();
    await run("user.invite()");
  });

  test("what it knows of other devices goes on without, if the user wants it, with all notes", async () => {
    const names = ["group-mesh-v1.bin", "group-sync-v1.json", "protocol-v2-peers.bin"];
    const path = (name: string) => join(folder.path, "data", name);
    // All three files are spoilt at once, and one answer has to cover them all.
    for (const name of names) await writeFile(path(name), "damaged");
    await once(launch(await answering(1)).child, "exit");
    // The refusal must leave the unreadable files as they are, under their own names.
    expect(names.map((name) => readFileSync(path(name), "utf8"))).toEqual(names.map(() => "damaged"));

    const { run } = await start(await answering(0));
    await run("user.invite()");
    await run("user.press('Use without pairing')");
    expect(await run("user.text()")).toBe("typed");
    // After consent the files are set aside under a new name and not deleted: three of them, each
    // with its former contents.
    const kept = readdirSync(join(folder.path, "data")).filter((name) => name.includes(".damaged-"));
    expect(kept.map((name) => readFileSync(path(name), "utf8"))).toEqual(names.map(() => "damaged"));
  });
});

test("a quit ends everything within seconds although the cloud relay never answers", async () => {
  // This server accepts connections but sends nothing, so the secure connection never gets past
  // its opening.
  const silent = createServer().listen(0, "127.0.0.1");
  await once(silent, "listening");
  const { port: silentPort } = silent.address() as { port: number };
  await writeFile(
    join(folder.path, "cloud-relay-public-config.generated.json"),
    JSON.stringify({ cloudRelayUrl: `wss://127.0.0.1:${silentPort}/v2/connect` }),
  );
  const { child } = await start(); // its window invites other devices at once
  await once(silent, "connection");
  const started = performance.now();
  child.kill("SIGTERM");
  // Exit code 0 without a signal means that the application ended by itself; had the signal ended
  // it, the code would be null.
  expect(await once(child, "exit")).toEqual([0, null]);
  expect(performance.now() - started).toBeLessThan(6000); // after eight it gives the cloud relay up
  silent.close();
});
