import type { LiveDocument } from "@vantorel/protocol";
import { createRandom, ManualClock, pick, type Random } from "@vantorel/testing";
import { Network, PAIRING_EXPIRED } from "../../../relay/test/groupBridge/support/network.js";
import { Computer } from "./computer.js";
import { Delays } from "./delays.js";
import { MemberPhone } from "./memberPhone.js";
import { readMarks } from "./takenMarks.js";
import { createWindowAuthor, Marks, saveLiveNote } from "./writing.js";

const STEPS = 160;
/** The history keeps ten entries; what falls out of it is forgotten on purpose. */
const MAX_CLEARINGS = 2;

/** What happens in a run; each is off by chance, so that some runs are easy to read. */
interface Habits {
  computers: number;
  phones: number;
  cuts: boolean;
  leaves: boolean;
  /** Half of them because the power fails. */
  kills: boolean;
  killsOften: boolean;
  saves: boolean;
  deletes: boolean;
  clears: boolean;
  /** People restore notes that the timer has cleared. Whoever was writing on in one has its words twice then. */
  restores: boolean;
  /** In the end one computer leaves the group, and comes back. */
  returns: boolean;
  /** At the very end one computer removes the others, and goes on alone. */
  parts: boolean;
}

const settled = () => new Promise((resolve) => setImmediate(resolve));

/** Two or three computers, and the first one's phones, that become one group while people write on all of them. What goes wrong is returned as text. */
export async function runGroup(
  seed: number,
  { tell, ...only }: Partial<Habits> & { tell?: (event: string) => void } = {},
): Promise<string[]> {
  const random = createRandom(seed);
  const habits: Habits = {
    computers: 2 + (seed % 2),
    phones: Math.floor(seed / 4) % 3,
    cuts: random() < 0.5,
    leaves: random() < 0.4,
    kills: random() < 0.4,
    killsOften: false,
    saves: random() < 0.7,
    deletes: random() < 0.4,
    clears: random() < 0.3,
    restores: seed % 4 < 2,
    returns: seed % 5 < 2,
    parts: random() < 0.4,
    ...only,
  };
  if (habits.clears) habits.deletes = false;
  tell?.(JSON.stringify(habits));
  const life = new GroupLife(random, habits, tell);
  try {
    return await life.run();
  } finally {
    for (const phone of life.phones) phone.close();
    for (const computer of life.computers) await computer.close();
  }
}

class GroupLife {
  readonly clock = new ManualClock();
  readonly delays = new Delays();
  readonly network = new Network(this.delays.add);
  readonly computers: Computer[] = [];
  readonly phones: MemberPhone[] = [];
  readonly marks: Marks;
  readonly #offline = new Set<Computer | MemberPhone>();
  /** Those that are no part of the group yet. */
  #newcomers: Computer[] = [];
  #isPairing = false;
  readonly #failures: string[] = [];
  #clearings = 0;
  /** Who has restored a note, by its text. Two people who do so at the same time have a pin each. */
  readonly #restorers = new Map<string, Computer | MemberPhone>();
  /** What somebody restored while another still had it, without a connection: it may live on in both notes. */
  #restoredTwice = "";
  /** What was told last. */
  #scene: string | undefined;

  constructor(
    readonly random: Random,
    readonly habits: Habits,
    readonly tell?: (event: string) => void,
  ) {
    this.marks = new Marks(random);
  }

  async run(): Promise<string[]> {
    const { clock, computers, delays, habits, network } = this;
    for (let index = 0; index < habits.computers; index++)
      computers.push(await Computer.start(index, network, clock, delays));
    this.#newcomers = computers.slice(1);
    await this.comeToRest();
    for (let index = 0; index < habits.phones; index++) await this.addPhone(index);
    if (habits.clears)
      computers[0]!.window.operations.setDocument((document) => ({ ...document, autoClearSeconds: 15 }));
    for (let step = 0; step < STEPS; step++) {
      this.tellChange(step);
      clock.advance(Math.floor(this.random() * 20));
      await this.step(step);
    }
    const faults = await this.judge();
    if (faults.length === 0 && habits.returns) faults.push(...(await this.comeBack()));
    return faults.length === 0 && habits.parts ? this.goAlone() : faults;
  }

  tellChange(step: number): void {
    const scene = this.tell && this.describe();
    if (scene !== this.#scene) this.tell?.(`${step} ${scene}`);
    this.#scene = scene;
  }

  describe(): string {
    return [...this.computers, ...this.phones]
      .map(({ document }, index) => `${index} ${describe(document)}`)
      .join("\n    ");
  }

  /** It comes to the first computer, before that meets the others. */
  async addPhone(index: number): Promise<void> {
    const { clock, computers, delays, network, phones } = this;
    const phone = new MemberPhone(index, network, clock.now, delays);
    phones.push(phone);
    await phone.mesh.start();
    const { pairingCode } = await computers[0]!.bridge.mesh.host("123456");
    let isOver = false;
    const joining = phone.mesh.join({ pairingCode }).finally(() => {
      isOver = true;
    });
    while (!isOver) await this.deliver();
    await joining;
  }

  async step(step: number): Promise<void> {
    const { habits, random } = this;
    const isDue = step > (STEPS / (habits.computers + 1)) * (habits.computers - this.#newcomers.length);
    const chance = random();
    if (isDue && this.canPair) this.pair();
    else if (chance < 0.2) this.act(pick(random, [...this.computers, ...this.phones]));
    else if (habits.killsOften && random() < 0.02) await this.kill(pick(random, this.computers));
    else if (chance < 0.92) await this.deliver();
    else if (chance < 0.95) {
      if (habits.cuts) this.cut(pick(random, this.computers));
    } else if (chance < 0.97) {
      if (habits.leaves) this.switchNetwork(pick(random, [...this.computers, ...this.phones]));
    } else if (chance < 0.98) {
      if (habits.kills) await this.kill(pick(random, this.computers));
    } else if (chance < 0.99) this.clock.advance(2000);
    else if (habits.clears && this.#clearings++ < MAX_CLEARINGS) this.clock.advance(20_000);
    for (const { desktop } of this.computers) desktop.main.clearDueNote();
  }

  act(person: Computer | MemberPhone): void {
    const { random, marks, habits } = this;
    const now = this.clock.now();
    const author = person instanceof MemberPhone ? person : createWindowAuthor(person.window);
    const chance = random();
    if (chance < 0.6) marks.writeInLiveNote(author, now);
    else if (chance < 0.75) marks.writeInPin(author, now, false);
    else if (chance < 0.9) {
      if (habits.saves) saveLiveNote(author, now);
    } else if (chance < 0.96) {
      if (habits.deletes && author.document.pins.length > 0)
        marks.deletePin(author, pick(random, author.document.pins), now);
    } else if ((habits.deletes || habits.restores) && author.history.length > 0) {
      const { id, note } = pick(random, author.history);
      const { live, pins } = author.document;
      // The history may hold another version of a note that is there.
      const isShown = [live, ...pins].some(({ text }) => [...note.text].some((mark) => text.includes(mark)));
      if (isShown || (this.#restorers.get(note.text) ?? person) !== person) return;
      this.#restorers.set(note.text, person);
      const others = [...this.computers, ...this.phones]
        .filter((other) => other !== person)
        .flatMap((other) => [other.document, other.replica.document])
        .flatMap(({ live, pins }) => [live, ...pins]);
      // Who has a part of it may go on in it.
      if (others.some(({ text }) => [...note.text].some((mark) => text.includes(mark))))
        this.#restoredTwice += note.text;
      this.tell?.(`${this.nameOf(person)} restores ${note.text}`);
      author.restorePin(id, "", now);
    }
  }

  /** One message arrives somewhere, or something is stored. */
  async deliver(): Promise<void> {
    const { delays, random } = this;
    const ways = this.links.map((link) => () => link.deliver(random() < 0.5));
    if (!delays.isEmpty) for (let count = 0; count < 3; count++) ways.push(() => delays.endOne(random));
    if (ways.length > 0) pick(random, ways)();
    await settled();
  }

  get links() {
    return this.computers.flatMap(({ relay }) => relay.links.filter(({ hasMessages }) => hasMessages));
  }

  /** Whoever was killed comes back first. */
  get canPair(): boolean {
    const isReady = this.computers.every(({ deviceId }) => this.network.isOnline(deviceId));
    return isReady && this.#newcomers.length > 0 && !this.#isPairing;
  }

  pair(): void {
    const guest = this.#newcomers.shift()!;
    const hosts = this.computers.filter(
      (computer) => computer !== guest && !this.#newcomers.includes(computer),
    );
    const host = pick(this.random, hosts);
    const [one, other] = this.random() < 0.5 ? [host, guest] : [guest, host];
    this.tell?.(`${this.computers.indexOf(one)} joins ${this.computers.indexOf(other)}`);
    this.#isPairing = true;
    other.bridge.mesh
      .host("654321")
      .then(({ pairingCode }) => one.bridge.mesh.join({ pairingCode }))
      .catch(({ message }: Error) => {
        if (message === PAIRING_EXPIRED) this.#newcomers.unshift(guest);
        else this.#failures.push(`They can't pair: ${message}`);
      })
      .finally(() => {
        this.tell?.("paired");
        this.#isPairing = false;
      });
  }

  /** A window loses its relay. */
  cut(computer: Computer): void {
    this.tell?.(`${this.computers.indexOf(computer)} is cut`);
    computer.desktop.main.cut();
  }

  nameOf(person: Computer | MemberPhone): string | number {
    return person instanceof MemberPhone ? person.deviceId : this.computers.indexOf(person);
  }

  switchNetwork(person: Computer | MemberPhone): void {
    const isOnline = this.#offline.delete(person);
    if (!isOnline) this.#offline.add(person);
    this.tell?.(`${this.nameOf(person)} is ${isOnline ? "online" : "offline"}`);
    this.network.setOnline(person.deviceId, isOnline);
  }

  async kill(computer: Computer): Promise<void> {
    const hasPower = this.random() < 0.5;
    const others = [...this.computers, ...this.phones].filter((other) => other !== computer);
    const elsewhere = readMarks(...others.map(({ replica }) => JSON.stringify(replica)));
    this.tell?.(`${this.computers.indexOf(computer)} ${hasPower ? "is killed" : "has no power"}`);
    await computer.restart(hasPower ? undefined : this.random);
    if (!hasPower) {
      const { takenMarks } = computer.relay;
      for (const mark of takenMarks) if (!elsewhere.has(mark)) this.marks.lastMoments.add(mark);
      this.tell?.(`that took ${takenMarks.join("")}`);
    }
    this.#offline.delete(computer);
    if (this.random() < 0.5) this.clock.advance(2000);
  }

  async comeToRest(): Promise<void> {
    for (let round = 0, idle = 0; idle < 5; round++) {
      if (round > 5000) throw new Error("They never come to rest.");
      idle = this.links.length === 0 && this.delays.isEmpty ? idle + 1 : 0;
      await this.deliver();
    }
  }

  async judge(): Promise<string[]> {
    for (const person of this.#offline) this.switchNetwork(person);
    this.clock.advance(2000);
    while (this.#newcomers.length > 0 || this.#isPairing) {
      if (this.canPair) this.pair();
      await this.deliver();
    }
    for (let round = 0; round < 8; round++) {
      this.clock.advance(2000);
      this.network.refresh();
      await this.comeToRest();
    }
    const [first, ...others] = [...this.computers, ...this.phones] as [
      Computer,
      ...(Computer | MemberPhone)[],
    ];
    const failures = this.phones.flatMap((phone) => phone.failures);
    const faults = [...this.#failures, ...failures, ...this.findWordFaults(first)];
    for (const [index, other] of others.entries()) {
      if (describe(other.document) !== describe(first.document))
        faults.push(`${index + 1} shows something else`);
      if (JSON.stringify(other.replica) !== JSON.stringify(first.replica))
        faults.push(`${index + 1} holds something else`);
    }
    if (faults.length > 0) faults.push(this.describe());
    return faults;
  }

  /** Meanwhile all go on writing in the notes that they have in common. Every word is there at once, not after some time. */
  async comeBack(): Promise<string[]> {
    const { clock, computers, phones, random } = this;
    const write = () =>
      this.marks.writeInLiveNote(createWindowAuthor(pick(random, computers).window), clock.now());
    const leaver = pick(random, computers);
    const others = [...computers, ...phones].filter((person) => person !== leaver);
    this.network.setOnline(leaver.deviceId, false);
    for (let count = 0; count < 3; count++) write();
    await this.comeToRest();
    const remove = ({ bridge }: Computer, { deviceId }: Computer | MemberPhone) =>
      Promise.all([bridge.node.remove(deviceId), this.comeToRest()]);
    await remove(computers.find((computer) => computer !== leaver)!, leaver);
    for (const other of others) await remove(leaver, other);
    clock.advance(2000);
    // Who is alone gets a group of his own with his next message, as is the one that opens the pairing.
    for (const { window } of computers) window.operations.setEditing(true);
    if (random() < 0.5) write();
    await this.comeToRest();

    this.tellChange(STEPS);
    this.#newcomers = [leaver];
    while (this.#newcomers.length > 0 || this.#isPairing) {
      if (this.canPair) this.pair();
      if (random() < 0.1) write();
      await this.deliver();
    }
    clock.advance(2000);
    await this.comeToRest();
    const faults = [...this.#failures, ...computers.flatMap((computer) => this.findWordFaults(computer))];
    return faults.length > 0 ? ["back:", ...faults, this.describe()] : [];
  }

  /** People go on writing while the notes get other ids. */
  async goAlone(): Promise<string[]> {
    const [last, ...others] = [...this.computers, ...this.phones] as [
      Computer,
      ...(Computer | MemberPhone)[],
    ];
    const { clock, marks, random } = this;
    for (const other of others) {
      let isRemoved = false;
      const removal = last.bridge.node.remove(other.deviceId).then(() => {
        isRemoved = true;
      });
      while (!isRemoved) {
        if (random() < 0.3) marks.writeInLiveNote(createWindowAuthor(last.window), clock.now());
        await this.deliver();
      }
      await removal;
    }
    marks.writeInLiveNote(createWindowAuthor(last.window), clock.now());
    for (let round = 0; round < 4; round++) {
      clock.advance(2000);
      await this.comeToRest();
    }
    const faults = this.findWordFaults(last);
    if (!last.bridge.isStandalone) faults.push("It has no group of its own");
    return faults.length > 0 ? ["alone:", ...faults, describe(last.document)] : [];
  }

  findWordFaults({ document, window }: Computer): string[] {
    const { autoDeletedNotes: history } = window.getState();
    const faults = this.marks.findFaults(document, history, true);
    // Who restores a note that the timer has cleared, and who is writing on in that, have one each. The live note repeats none.
    const restored = this.habits.clears ? [...this.#restorers.keys()].join("") : "";
    const inPins = [...restored].filter((mark) => !document.live.text.includes(mark)).join("");
    const mayBeInTwo = inPins + this.#restoredTwice;
    const faultsInOneNote = this.marks.findFaults(document, history);
    return faults.filter((fault) => faultsInOneNote.includes(fault) || !mayBeInTwo.includes(fault[0]!));
  }
}

const describe = ({ live, pins }: LiveDocument) =>
  JSON.stringify([live, ...pins].map(({ id, text }) => [id.slice(-8), text]));
