/*
 * Plays a seeded random run of people who write, delete, reload and lose connections around one
 * relay, and returns what went wrong as texts; an empty list means a good run. runPeople draws the
 * habits and opens the relay, then a Room takes its random steps and judge() compares the open
 * windows and the phones with a device that joins at the end. The choices share one random source
 * and one manual clock, so an added or moved random() call changes what a seed plays. Messages
 * wait until deliver() or deliverNews() moves them, and comeToRest() repeats deliver() until
 * nothing is on its way.
 */
import type { ScriptedClient } from "@vantorel/phone/scriptedClient";
import { type AutoDeletedNote, type LiveDocument, MAX_AUTO_DELETED_NOTES } from "@vantorel/protocol";
import { createRandom, ManualClock, pick, type Random } from "@vantorel/testing";
import { Delays } from "./delays.js";
import { Desktop, type DesktopWindow } from "./desktop.js";
import { Phone } from "./phone.js";
import { RelayHost } from "./relayHost.js";
import { createWindowAuthor, Marks, saveLiveNote } from "./writing.js";

const STEPS = 250;
/** With more of these, most runs would fill the history. */
const MAX_DELETIONS = 2;
const MAX_CLEARINGS = 3;

/** What happens in a run; each is off by chance, so that some runs are easy to read. */
interface Habits {
  cuts: boolean;
  reloads: boolean;
  restarts: boolean;
  crashes: boolean;
  /**
   * Never drawn by chance, only switched on by the caller. It also gives the relay its Delays and
   * turns each stop in restartRelay() into a kill.
   */
  powerCuts: boolean;
  saves: boolean;
  /**
   * Covers restoring from the history too, since act() returns before both when this is off.
   */
  deletes: boolean;
  clears: boolean;
  phones: number;
  hasBoard: boolean;
}

/**
 * Promise callbacks that are already queued run before setImmediate fires, so what a delivery has
 * set off gets its turn before anybody looks at the result.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

/** A desktop with both windows and some phones, all at random. What goes wrong is returned as text. */
export async function runPeople(
  seed: number,
  { tell, ...only }: Partial<Habits> & { tell?: (event: string) => void } = {},
): Promise<string[]> {
  const random = createRandom(seed);
  // Each chance is drawn even where the caller overrides it, because `only` is spread last. A seed
  // that is run again with one habit changed therefore still draws the same values for the others.
  const habits: Habits = {
    cuts: random() < 0.7,
    reloads: random() < 0.6,
    restarts: random() < 0.4,
    crashes: random() < 0.3,
    powerCuts: false,
    saves: random() < 0.8,
    deletes: random() < 0.6,
    clears: random() < 0.4,
    phones: Math.floor(random() * 3),
    hasBoard: random() < 0.8,
    ...only,
  };
  const clock = new ManualClock();
  const delays = habits.powerCuts ? new Delays() : undefined;
  const relay = await RelayHost.open(clock.now, {}, {}, delays);
  try {
    // Without this await the finally block would close the relay while the run is still going.
    return await new Room(random, habits, clock, relay, tell).run();
  } finally {
    await relay.close();
  }
}

class Room {
  readonly marks: Marks;
  readonly desktop: Desktop;
  readonly phones: Phone[];
  #deletions = 0;
  /**
   * Time of the latest deletion by anybody, kept by awaitNextDeletion() so that no two deletions
   * share a millisecond.
   */
  #lastDeletionAt = 0;
  #clearings = 0;
  #ids = 0;
  /** Then the oldest entries are forgotten on purpose: what has once been in the history isn't lost. */
  #isHistoryFull = false;
  /**
   * Holds entries by object, so one deletion may be in it several times, once from each window or
   * phone. That does no harm: findFaults() only looks for marks in the texts of the history and
   * counts doubles in the notes alone.
   */
  readonly #everDeleted = new Set<AutoDeletedNote>();

  constructor(
    readonly random: Random,
    readonly habits: Habits,
    readonly clock: ManualClock,
    readonly relay: RelayHost,
    /** Gets the story of the run. */
    readonly tell?: (event: string) => void,
  ) {
    this.desktop = new Desktop(relay, clock);
    if (!habits.hasBoard) this.desktop.board.close();
    this.phones = Array.from({ length: habits.phones }, (_, index) => new Phone(relay, `phone-${index}`));
    this.marks = new Marks(random);
  }

  /**
   * Worked out anew at each call, as windows open and close during a run. Don't keep the result
   * across a step.
   */
  get windows(): DesktopWindow[] {
    return [this.desktop.main, this.desktop.board].filter(({ isOpen }) => isOpen);
  }

  async run(): Promise<string[]> {
    await this.comeToRest();
    for (const phone of this.phones) phone.connect();
    await this.comeToRest();
    // A text written at time t then gets the deadline t + 5000 + 15 * 1000, which is t + 20000.
    // That is why step() waits 20_000 for a clearing.
    if (this.habits.clears)
      this.desktop.main.session.operations.setDocument((document) => ({ ...document, autoClearSeconds: 15 }));
    for (let step = 0; step < STEPS; step++) {
      if (this.tell) this.tell(`${step} ${this.describe()}`);
      // Adds 0 to 19 ms, so the time may stand still between two steps, and all 250 together add
      // at most 4750 ms. Deadlines of 20 seconds are thus reached through wait() and not by the
      // steps alone.
      this.clock.advance(Math.floor(this.random() * 20));
      this.deliverNews(({ hasLateNews }) => hasLateNews);
      await this.step();
    }
    return this.judge();
  }

  watchHistory(): void {
    const histories = [
      ...this.phones.map(({ client }) => client?.history),
      ...this.windows.map(({ session }) => session.getState().autoDeletedNotes),
    ];
    // Stays true once a full history has been seen, even if it gets shorter later, because an
    // entry may have been pushed out in the meantime.
    this.#isHistoryFull ||= histories.some((history) => history?.length === MAX_AUTO_DELETED_NOTES);
    for (const entry of histories.flatMap((history) => history ?? [])) this.#everDeleted.add(entry);
  }

  describe(): string {
    const people: [string, LiveDocument][] = [
      ...this.windows.map(({ isBoard, session }): [string, LiveDocument] => [
        isBoard ? "board" : "main",
        session.getState().document,
      ]),
      ...this.phones.flatMap(({ clientId, client }): [string, LiveDocument][] =>
        client ? [[clientId, client.document]] : [],
      ),
    ];
    return people
      .map(([name, { version, live, pins }]) => {
        const notes = [live, ...pins].map(({ id, text }) => `${id.slice(-8)}:${text}`);
        return `${name} v${version} ${notes.join(" | ")}`;
      })
      .join("\n    ");
  }

  /** All of the computer loses its power; the phones stay. */
  async cutPower(): Promise<void> {
    this.desktop.crash();
    await this.relay.stop(true, undefined, this.random);
    await this.relay.start();
    // Read after the restart and handed to findFaults() as marks that may be missing. Without
    // this, each text that was lost with the power would be reported as a fault.
    for (const mark of this.relay.takenMarks) this.marks.lastMoments.add(mark);
    this.desktop.main.open();
  }

  async step(): Promise<void> {
    // One number picks the event: about 75 of 250 steps are acts, 150 are deliveries and 10 are
    // cuts. An event whose habit is off leaves its step empty instead of passing its share on, so
    // the other chances stay as they are.
    const chance = this.random();
    if (this.habits.powerCuts && !this.relay.isDown && this.random() < 0.015) return this.cutPower();
    if (chance < 0.3) this.act();
    else if (chance < 0.9) await this.deliver();
    else if (chance < 0.94) {
      if (this.habits.cuts) this.cut();
    } else if (chance < 0.96) {
      if (this.habits.reloads) this.reload();
    } else if (chance < 0.97) {
      if (this.habits.clears && this.#clearings++ < MAX_CLEARINGS) this.wait(20_000);
    } else if (chance < 0.98) this.wait(2000);
    else if (chance < 0.985) {
      if (this.habits.restarts) await this.restartRelay();
    } else if (chance < 0.99) this.desktop.storage.writeToDisk();
    else if (chance < 0.995 && this.habits.crashes) await this.crash();
    // Comes after the event, so that a deadline which wait() has just passed is dealt with in the
    // same step. A power cut returns before it.
    this.desktop.main.clearDueNote();
  }

  /** Pages hear of each other long before. */
  wait(milliseconds: number): void {
    // Must come before the clock moves, or the windows would get news that is many seconds old.
    this.deliverNews(({ hasNews }) => hasNews);
    this.clock.advance(milliseconds);
  }

  deliverNews(isDue: (window: DesktopWindow) => boolean): void {
    for (const window of this.windows) while (isDue(window)) window.deliverNews();
  }

  act(): void {
    const { random, marks, habits } = this;
    const now = this.clock.now();
    const people = [...this.windows, ...this.phones];
    if (people.length === 0) return;
    const person = pick(random, people);
    const isPhone = person instanceof Phone;
    const isBoard = !isPhone && person.isBoard;
    const author = isPhone ? person.client! : createWindowAuthor(person.session);
    const chance = random();
    // A board has no live note to write in, so its chances below 0.6 fall through to the next
    // case: it writes in a pin in 80 of 100 acts, others in 20.
    if (chance < 0.6 && !isBoard) marks.writeInLiveNote(author, now);
    else if (chance < 0.8) marks.writeInPin(author, now, isPhone);
    else if (chance < 0.9) {
      if (!isBoard && habits.saves) saveLiveNote(author, now);
    } else if (!habits.deletes) return;
    else if (chance < 0.95) {
      // The count only goes up when there is a pin to delete, so an empty board doesn't use up one
      // of the two deletions.
      if (author.document.pins.length > 0 && this.#deletions++ < MAX_DELETIONS) {
        this.awaitNextDeletion();
        // Reads the clock again because awaitNextDeletion() may have moved it past `now`. The
        // author is called directly and not through marks.deletePin(), which would excuse the
        // marks of this pin if they were lost.
        author.deletePin(pick(random, author.document.pins), this.clock.now());
      }
    } else if (author.history.length > 0)
      author.restorePin(pick(random, author.history).id, `restored-${++this.#ids}`, now);
  }

  /**
   * The time is part of a history entry's id. Of two who delete one pin in the very same millisecond, one would take the
   * other's entry for the own one, and delete that too.
   */
  awaitNextDeletion(): void {
    if (this.clock.now() === this.#lastDeletionAt) this.clock.advance(1);
    this.#lastDeletionAt = this.clock.now();
  }

  /** One message arrives somewhere. */
  async deliver(): Promise<void> {
    // Each link or window counts once, however many messages wait there, so a long queue isn't
    // preferred. The entries are functions, so only the chosen one delivers and draws its random
    // number.
    const ways = [
      ...this.relay.links
        .filter(({ hasMessages }) => hasMessages)
        .map((link) => () => link.deliver(this.random() < 0.5)),
      ...this.windows.filter(({ hasNews }) => hasNews).map((window) => () => window.deliverNews()),
    ];
    const { delays } = this.relay;
    if (delays && !delays.isEmpty) ways.push(() => delays.endOne(this.random));
    if (ways.length > 0) pick(this.random, ways)();
    await settled();
    // Much of what was written, cleared and deleted arrives only when all come to rest in the end.
    this.watchHistory();
  }

  cut(): void {
    this.tell?.("cut");
    const { random } = this;
    const people = [...this.windows, ...this.phones];
    if (people.length === 0) return;
    const person = pick(random, people);
    // Nothing in this class connects a window again. A phone stays without its link until another
    // cut picks it or judge() connects it.
    if (!(person instanceof Phone)) person.cut();
    else if (person.hasLink) person.disconnect();
    else person.connect();
  }

  reload(): void {
    this.tell?.("reload");
    const window = pick(this.random, [this.desktop.main, this.desktop.board]);
    if (window.isOpen) window.close();
    else if (!window.isBoard || this.habits.hasBoard) window.open();
    // A window that was just closed comes back at once in 7 of 10 cases, as in a reload. Otherwise
    // it stays closed until a later reload picks it or the run ends. A board that the habits rule
    // out is never opened here.
    if (!window.isOpen && this.random() < 0.7 && (!window.isBoard || this.habits.hasBoard)) window.open();
  }

  /** Sometimes all of the application is killed. */
  async crash(): Promise<void> {
    this.tell?.("crash");
    this.desktop.crash();
    // In half of the crashes the relay dies with the windows. One that is already down stays down,
    // so that the main window also gets to open without a relay.
    if (this.random() < 0.5 && !this.relay.isDown) {
      await this.relay.stop(true);
      await this.relay.start();
    }
    this.desktop.main.open();
  }

  /** Now and then it takes so long that the windows do without it. */
  async restartRelay(): Promise<void> {
    const isKilled = this.random() < 0.5;
    // An end in order would wait for the disk, which goes on only with the next step.
    if (!this.relay.isDown) await this.relay.stop(isKilled || this.habits.powerCuts);
    // 70 seconds also pass any deadline for clearing, and that isn't counted in #clearings.
    if (this.random() < 0.3) this.wait(70_000);
    // In 3 of 10 cases the relay stays down, until a later restart step or judge() starts it.
    if (this.random() < 0.7) await this.relay.start();
  }

  async comeToRest(): Promise<void> {
    for (let round = 0; round < 2000; round++) {
      await settled();
      // Without power cuts there are no delays, and `undefined === false` is false, so they don't
      // count as busy.
      const isBusy =
        this.relay.links.some(({ hasMessages }) => hasMessages) ||
        this.windows.some(({ hasNews }) => hasNews) ||
        this.relay.delays?.isEmpty === false;
      if (!isBusy) return;
      await this.deliver();
    }
    // Ends the run with an exception instead of a returned fault: 2000 deliveries without a pause
    // mean that the messages keep causing new ones.
    throw new Error("They never come to rest.");
  }

  async judge(): Promise<string[]> {
    if (this.relay.isDown) await this.relay.start();
    const { main, board } = this.desktop;
    if (!main.isOpen) main.open();
    if (this.habits.hasBoard && !board.isOpen && this.random() < 0.5) board.open();
    for (const phone of this.phones) if (!phone.hasLink) phone.connect();
    // Twelve rounds of one second, each brought to rest, so that what becomes due in one round has
    // arrived before the next. Phones that lose their link on the way are connected again, since a
    // phone without one couldn't match the room.
    for (let round = 0; round < 12; round++) {
      this.clock.advance(1000);
      await this.comeToRest();
      for (const phone of this.phones) if (!phone.hasLink) phone.connect();
    }
    const { document, history } = await this.visitRoom();
    // With a history that was never full, a mark must still be in a note or in the history. Once
    // it was full, having been seen there at any time is enough.
    const faults = this.marks.findFaults(
      document,
      this.#isHistoryFull ? [...this.#everDeleted, ...history] : history,
    );
    // Compares ids and texts of the live note and the pins, in their order. Versions, times and
    // the active note are left out.
    const describe = ({ live, pins }: LiveDocument) =>
      JSON.stringify([live, ...pins].map(({ id, text }) => [id, text]));
    for (const window of this.windows)
      if (describe(window.session.getState().document) !== describe(document))
        faults.push(
          `${window.isBoard ? "board" : "main"} differs: ${describe(window.session.getState().document)}`,
        );
    for (const phone of this.phones)
      if (describe(phone.client!.document) !== describe(document))
        faults.push(`${phone.clientId} differs: ${describe(phone.client!.document)}`);
    // The state of the room is only added to real faults, as the caller takes any entry for a
    // failure.
    if (faults.length > 0)
      faults.push(
        `room: ${describe(document)}`,
        `history: ${JSON.stringify(history.map(({ id, note }) => [id, note.text]))}`,
      );
    return faults;
  }

  /** Another device that has just come and has heard everything. */
  async visitRoom(): Promise<ScriptedClient> {
    // Not added to `phones`, so judge() doesn't compare the visitor with itself.
    const visitor = new Phone(this.relay, "visitor");
    visitor.connect();
    await this.comeToRest();
    return visitor.client!;
  }
}
