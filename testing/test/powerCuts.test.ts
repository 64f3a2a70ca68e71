/*
 * Plays out power cuts in one process, with windows, phones and computers talking to a relay over
 * links that move only when a test delivers them. Disk writes wait in `delays` until a test ends
 * them, so each test chooses what the disk holds at the moment of a cut. `deliverAll` spreads a
 * change without storing it, while `storeAll` also brings it to the disk. The tests put a change
 * into one of these two states, restart the relay and compare what the windows show with what
 * should be left.
 */
import { EMPTY_NOTE, type NuvrelNote } from "@vantorel/protocol";
import { ManualClock } from "@vantorel/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Network } from "../../relay/test/groupBridge/support/network.js";
import { Computer } from "./people/computer.js";
import { Delays } from "./people/delays.js";
import { Desktop, type DesktopWindow } from "./people/desktop.js";
import type { Link } from "./people/link.js";
import { Phone } from "./people/phone.js";
import { RelayHost } from "./people/relayHost.js";
import { type Author, createWindowAuthor } from "./people/writing.js";

vi.spyOn(console, "debug").mockImplementation(() => {});

/**
 * All tests share this clock and it is never set back, so times keep rising from one test to the
 * next, while `delays` starts empty for each.
 */
const clock = new ManualClock();
let delays: Delays;
let host: Host;
beforeEach(() => {
  delays = new Delays();
});
// Each test has to assign `host` itself, or this would close the one of the test before.
afterEach(() => host.close());

/** Lets all messages arrive; of what is written, the disk has nothing before `storeAll`. */
async function deliverAll(to = (_link: Link) => true, hosts: Pick<Host, "relay">[] = [host]): Promise<void> {
  // Delivering starts the count again, since an answer may take a few turns of the event loop to
  // appear. The loop ends only after nineteen rounds in a row without a message.
  for (let idle = 0; idle < 20; idle++) {
    const links = hosts.flatMap(({ relay }) => relay.links);
    for (const link of links.filter((link) => link.hasMessages && to(link))) {
      link.deliver(false);
      idle = 0;
    }
    await new Promise((resolve) => setImmediate(resolve));
  }
}

async function storeAll(hosts?: Pick<Host, "relay">[]): Promise<void> {
  // Messages that arrive can start new writes, and ended writes can release new messages, so both
  // repeat until neither is left. Messages are delivered once even if no write waits.
  do {
    while (!delays.isEmpty) delays.endOne(() => 0);
    await deliverAll(undefined, hosts);
  } while (!delays.isEmpty);
}

/**
 * Adds to the end of the live text and keeps the pins unless new ones are given: an empty list
 * removes them all.
 */
const write = (author: Author, more: string, pins?: NuvrelNote[]) =>
  author.edit((document) => {
    const live = { ...document.live, text: document.live.text + more, updatedAt: clock.now() };
    return { ...document, live, active: live, pins: pins ?? document.pins };
  });

const readAll = ({ document: { live, pins } }: Author) => [live, ...pins].map(({ text }) => text).join(" ");

interface Host {
  relay: RelayHost;
  desktop: Desktop;
  restart(power: () => number): Promise<void>;
  close(): Promise<void>;
}

async function startAlone(): Promise<Host> {
  const relay = await RelayHost.open(clock.now, {}, {}, delays);
  const desktop = new Desktop(relay, clock);
  desktop.board.close();
  return {
    relay,
    desktop,
    async restart(power) {
      // The same relay object stops and starts, so `host.relay` stays valid, and the desktop's
      // windows live through it.
      await relay.stop(true, () => {}, power);
      await relay.start();
    },
    async close() {
      desktop.main.close();
      await relay.close();
    },
  };
}

const HOSTS: [name: string, start: () => Promise<Host>][] = [
  ["a relay", startAlone],
  ["a relay with a group", () => Computer.start(0, new Network(delays.add), clock, delays)],
];

/** What the window goes through between its last letter that the relay confirms and its return. */
const ABSENCES: [name: string, leave: (window: DesktopWindow) => void, more?: string][] = [
  ["waits for", () => {}],
  ["is opened after", (window) => window.close()],
  [
    "writes on without",
    (window) => {
      // The connection goes first, so the "+" can't reach the relay before the cuts. The test
      // expects it through the third entry.
      window.cut();
      write(createWindowAuthor(window.session), "+");
    },
    "+",
  ],
];

/**
 * Two hosts, three absences and one or two cuts make twelve cases. The first three values fill the
 * title in its order.
 */
const CASES = HOSTS.flatMap(([host, start]) =>
  ABSENCES.flatMap(([absence, leave, more]) =>
    [1, 2].map((cuts) => [absence, host, cuts, { start, leave, more }] as const),
  ),
);

test.each(CASES)(
  "a window that %s %s shows what %i power cuts have left, and what was written since",
  async (_absence, _host, cuts, { start, leave, more = "" }) => {
    host = await start();
    const { main } = host.desktop;
    const phone = new Phone(host.relay, "phone");
    await deliverAll();
    write(createWindowAuthor(main.session), "Milk", [{ ...EMPTY_NOTE(clock.now()), text: "Tea" }]);
    await storeAll();

    // This is delivered but not stored, so the first cut takes it: "!" must be gone at the end and
    // the pin "Tea" back.
    write(createWindowAuthor(main.session), "!", []);
    await deliverAll();
    leave(main);
    for (let cut = 0; cut < cuts; cut++) {
      clock.advance(1);
      await host.restart(() => 0);
      phone.connect();
      await deliverAll();
      // Each "?" is stored before the next cut, so two cuts must leave two of them.
      write(phone.client!, "?");
      await storeAll();
    }
    if (!main.isOpen) main.open();
    clock.advance(2000);
    await storeAll();
    const author = createWindowAuthor(main.session);
    // The order in which texts merge is left open, so only the letters are compared: "Milk??+"
    // becomes "+??Mikl" on both sides. A lost or doubled letter still shows.
    const letters = [...author.document.live.text].sort().join("");
    expect([letters, author.document.pins.map(({ text }) => text)]).toEqual([
      [...`Milk${"?".repeat(cuts)}${more}`].sort().join(""),
      ["Tea"],
    ]);
  },
);

test("a letter that a power cut takes before its author sees it confirmed comes back with him, and is there once", async () => {
  host = await startAlone();
  const { main } = host.desktop;
  const phone = new Phone(host.relay, "phone");
  await storeAll();
  phone.connect();
  const link = host.relay.links.at(-1)!;
  await storeAll();

  write(phone.client!, "Milk");
  // The letter reaches the relay, but the answer stays in the link, because the next line delivers
  // to all links except this one.
  link.deliver(false);
  await deliverAll((other) => other !== link);
  phone.disconnect();
  expect(createWindowAuthor(main.session).document.live.text).toBe("Milk");
  await host.restart(() => 0);
  clock.advance(2000);
  await storeAll();
  expect(createWindowAuthor(main.session).document.live.text).toBe("");
  write(createWindowAuthor(main.session), "!");
  await storeAll();
  phone.connect();
  await storeAll();
  // Either the texts merge, or "!" stays live with "Milk" as a pin behind it. The anchors rule out
  // a second "Milk".
  expect(readAll(createWindowAuthor(main.session))).toMatch(/^(! Milk|Milk!)$/);
});

test.each([
  ["Milk a", "Milk an", "answered"],
  ["Milk a", "Milk an", "under way"],
  ["aMilk", "abMilk", "answered"],
  ["Mil", "Mi", "under way"],
])(
  "a window whose disk has %j when the relay's has its %j shows the latter after a kill (what it remembers was %s then)",
  async (remembered, sent, progress) => {
    host = await startAlone();
    const { relay, desktop } = host;
    // Replaces the whole text, unlike `write`, and moves the clock first so that each version has
    // a later time.
    const type = (text: string) => {
      clock.advance(1);
      createWindowAuthor(desktop.main.session).edit((document) => {
        const live = { ...document.live, text, updatedAt: clock.now() };
        return { ...document, live, active: live };
      });
    };
    await storeAll();
    type("Milk");
    await storeAll();
    type(remembered);
    desktop.storage.writeToDisk();
    // From here the keeper reports success without storing, so the window's disk stays at
    // `remembered` while `sent` goes on to the relay.
    vi.spyOn(desktop.keeper, "keepStoredRecords").mockResolvedValue(true);
    if (progress === "answered") await storeAll();
    type(sent);
    await storeAll();

    desktop.crash();
    await relay.stop(true);
    await relay.start();
    desktop.main.open();
    await storeAll();
    // The pins are read too, so an older text kept as a pin would fail here.
    expect(readAll(createWindowAuthor(desktop.main.session))).toBe(sent);
  },
);

test("what others replace during a power cut doesn't come back, though their computer was started more often", async () => {
  const network = new Network(delays.add);
  const other = await Computer.start(0, network, clock, delays);
  const computer = await Computer.start(1, network, clock, delays);
  host = computer;
  const computers = [other, computer];
  const comeToRest = async () => {
    clock.advance(2000);
    await storeAll(computers);
  };
  const replace = (text: string) =>
    createWindowAuthor(other.window).edit((document) => {
      const live = { ...document.live, text, updatedAt: clock.now() };
      return { ...document, live, active: live };
    });
  await comeToRest();
  const { pairingCode } = await other.bridge.mesh.host("654321");
  // Joining needs messages that only `comeToRest` moves, so awaiting it at once would never end.
  const pairing = computer.bridge.mesh.join({ pairingCode });
  await comeToRest();
  await pairing;
  for (let start = 0; start < 2; start++) await other.restart();
  await comeToRest();

  replace("Milk");
  await deliverAll(undefined, computers);
  // Writes end one by one and only until "Milk" shows, so that later ones can still be open when
  // the power goes.
  while (!computer.texts.includes("Milk")) {
    delays.endOne(() => 0);
    await deliverAll(undefined, computers);
  }
  // Not awaited yet: "Oats" is written while this computer is still restarting.
  const restarted = computer.restart(() => 0);
  replace("Oats");
  await restarted;
  await comeToRest();
  await comeToRest();
  const texts = computers.map((one) => one.texts);
  // `afterEach` closes only `host`, and closing before the check leaves nothing open if that
  // fails.
  await other.close();
  expect(texts).toEqual([["Oats"], ["Oats"]]);
});
