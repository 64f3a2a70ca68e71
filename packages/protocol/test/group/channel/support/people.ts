/*
 * Plays a random but seeded game in which several desktops write, format, erase, save, delete,
 * crash and lose their links, and then looks for letters that are lost or doubled. Each typed
 * letter is a character that occurs only once, so its fate can be read from the texts alone. The
 * driver calls act() for a number of steps, then comeTogether() to link everybody well, and only
 * then findFaults(), which expects equal states. What the actions note in the shared letters map
 * decides what may be missing at the end.
 */
import { createRandom, ManualClock, pick, type Random } from "@vantorel/testing";
import { setRichTextMarks } from "../../../../src/editing/richText/selectionMarks.js";
import { setRichTextAlignment } from "../../../../src/editing/richText/selectionParagraphs.js";
import { hasNuvrelNoteContent } from "../../../../src/note/note.js";
import type { NuvrelNote } from "../../../../src/note/types.js";
import { emptyNote } from "../../support/computers.js";
import { createDesktops, type Desktop } from "./desktop.js";
import { settle, type Wire } from "./links.js";

/** Loses, doubles and holds back what it carries. */
class BadWire implements Wire {
  /**
   * What is under way, in the order of sending. A message of a link that was cut may stay here;
   * its delivery then does nothing, as the link looks whether it is open.
   */
  private readonly waiting: (() => void)[] = [];

  constructor(private readonly random: Random) {}

  put(deliver: () => void): void {
    // One number decides both: up to 0.1 the message is lost, above 0.9 it is queued twice, and in
    // between once.
    const chance = this.random();
    if (chance > 0.1) this.waiting.push(deliver);
    if (chance > 0.9) this.waiting.push(deliver);
  }

  /** Delivers some of it, mostly in order. */
  deliver(): void {
    const count = Math.floor(this.random() * 4);
    for (let index = 0; index < count; index++) {
      // Four times in five the oldest goes first, otherwise one from anywhere, which is what
      // changes the order. With nothing waiting, splice gives an empty array and nothing is
      // called.
      const place = this.random() < 0.8 ? 0 : Math.floor(this.random() * this.waiting.length);
      this.waiting.splice(place, 1)[0]?.();
    }
  }
}

/** A seed that nobody will type, and letters that nobody types twice. */
const FIRST_LETTER = 0xac00;
const START = "ABC";

interface Letter {
  readonly writer: Desktop;
  /** Known to be stored. */
  isKept: boolean;
  /**
   * Set as soon as somebody erases it. It may then be missing at the end, but it is no fault if it
   * is still there.
   */
  isDeleted: boolean;
}

/** Computers whose owners write at the same time, over links that are as bad as links can be. */
export class People {
  readonly random: Random;
  /** In every other life. */
  private readonly formats: boolean;
  readonly clock = new ManualClock();
  readonly desktops: Desktop[];
  readonly letters = new Map<string, Letter>();
  readonly log: string[] = [];
  /** Where each was writing. */
  private readonly lastLetters = new Map<Desktop, string>();
  /**
   * By the ids of both computers, sorted, so that a pair has one link at most, whoever asked for
   * it.
   */
  private readonly links = new Map<string, { wire: BadWire; close(): void }>();
  private deletions = 0;
  private count = 0;

  constructor(
    seed: number,
    private readonly isTold = false,
  ) {
    this.formats = seed % 2 === 1;
    this.random = createRandom(seed);
    // Two to four computers. They read the time from the clock that act() moves, so timers don't
    // depend on how fast the run is.
    this.desktops = createDesktops(2 + Math.floor(this.random() * 3), START, this.clock.now);
    for (const letter of START)
      this.letters.set(letter, { writer: this.desktops[0]!, isKept: true, isDeleted: false });
  }

  /**
   * Takes one step. The edits that it begins aren't awaited: they may still be under way when the
   * next step delivers messages, cuts a link or kills the computer.
   */
  async act(): Promise<void> {
    const { random } = this;
    const desktop = pick(random, this.desktops);
    const chance = random();
    // The second number is drawn only in lives with formatting, so the same seed would lead
    // elsewhere if this condition changed.
    if (this.formats && random() < 0.2) this.format(desktop);
    else if (chance < 0.5) this.write(desktop);
    else if (chance < 0.56) this.erase(desktop);
    else if (chance < 0.59) this.saveLive(desktop);
    else if (chance < 0.61) this.deleteNote(desktop);
    else if (chance < 0.64) this.restart(desktop);
    else if (chance < 0.72) this.connectOrCut(desktop);
    else if (chance < 0.75) {
      this.clock.advance(random() * 20_000);
      for (const { node } of this.desktops) node.refresh();
    } else for (const { wire } of this.links.values()) wire.deliver();
    this.clock.advance(1);
    // In three steps of ten nothing is waited for, and the next action meets edits and messages
    // that are half done.
    if (random() < 0.7) await settle(1);
    if (this.isTold)
      for (const other of this.desktops)
        this.note(
          other,
          `has ${this.notesOf(other)
            .map(({ text }) => text)
            .join("|")}`,
        );
  }

  private notesOf({ room }: Desktop): NuvrelNote[] {
    return [room.document.live, ...room.document.pins];
  }

  private note(desktop: Desktop, text: string): void {
    this.log.push(`${desktop.deviceId} ${text}`);
  }

  private write(desktop: Desktop): void {
    const { random } = this;
    const last = this.lastLetters.get(desktop);
    // Finds the note by the last letter that was typed here, as the note may have got another id
    // or place since. Nothing is found when that letter was erased.
    const open = this.notesOf(desktop).find(({ text }) => last && text.includes(last));
    const note = open && random() < 0.8 ? open : pick(random, this.notesOf(desktop));
    const typed = String.fromCharCode(FIRST_LETTER + this.count++);
    const letter: Letter = { writer: desktop, isKept: false, isDeleted: false };
    this.letters.set(typed, letter);
    this.lastLetters.set(desktop, typed);
    // Goes on right behind the own last letter, as people do, and otherwise starts anywhere from
    // the beginning to the end of the text.
    const at = note === open ? note.text.indexOf(last!) + 1 : Math.floor(random() * (note.text.length + 1));
    this.note(desktop, `types ${typed} into ${note.text} of ${note.id}`);
    // The place was counted in the text that the room shows now. That holds because type() changes
    // the room before it first waits. The letter counts as kept only once the node is done with
    // it; if that fails, findFaults() doesn't ask for it.
    desktop
      .type(note.id, (text) => text.slice(0, at) + typed + text.slice(at))
      .then(() => (letter.isKept = true))
      .catch((error) => this.log.push(`failed: ${error.message}`));
  }

  private format(desktop: Desktop): void {
    const { random } = this;
    const start = Math.floor(random() * 5);
    // One to five letters from one of the first five places. It may reach beyond the end of a
    // short text.
    const selection = { start, end: start + 1 + Math.floor(random() * 5) };
    const [bold, color] = [random() < 0.5, pick(random, ["red", "blue", null])];
    const alignment = pick(random, ["left", "center", "right"] as const);
    this.note(desktop, `formats ${desktop.room.document.live.text}`);
    desktop
      .format((text, known) => {
        const marked = setRichTextMarks(text, known, selection, random() < 0.5 ? { bold } : { color });
        return random() < 0.3 ? setRichTextAlignment(text, marked, selection, alignment) : marked;
      })
      .catch((error) => this.log.push(`failed: ${error.message}`));
  }

  private erase(desktop: Desktop): void {
    const note = pick(this.random, this.notesOf(desktop));
    const at = Math.floor(this.random() * note.text.length);
    const end = at + 1 + Math.floor(this.random() * 3);
    const erased = note.text.slice(at, end);
    // A note isn't emptied this way, and an empty one, where nothing is erased, stops here too.
    if (erased.length === note.text.length) return;
    this.note(desktop, `erases ${erased} of ${note.text}`);
    this.forget(erased);
    desktop
      .type(note.id, (text) => text.slice(0, at) + text.slice(end), { start: at, end })
      .catch((error) => this.log.push(`failed: ${error.message}`));
  }

  /** Between two words that were begun in one place is a blank of nobody. */
  private forget(text: string): void {
    for (const typed of text) if (typed !== " ") this.letters.get(typed)!.isDeleted = true;
  }

  private saveLive(desktop: Desktop): void {
    if (desktop.room.document.live.text === "") return;
    const live = emptyNote(`note-${++this.count}`, { createdAt: this.clock.now() });
    this.note(desktop, `saves ${desktop.room.document.live.text}`);
    desktop
      .edit((document) => ({ ...document, live, active: live, pins: [document.live, ...document.pins] }))
      .catch((error) => this.log.push(`failed: ${error.message}`));
  }

  private deleteNote(desktop: Desktop): void {
    const note = pick(this.random, this.notesOf(desktop));
    // Empty notes don't count, and after four deletions in a life the others do nothing, so that
    // enough text is left to compare.
    if (!hasNuvrelNoteContent(note) || ++this.deletions > 4) return;
    this.note(desktop, `deletes ${note.text}`);
    this.forget(note.text);
    desktop.delete(note.id).catch((error) => this.log.push(`failed: ${error.message}`));
  }

  private restart(desktop: Desktop): void {
    this.note(desktop, "is killed");
    for (const [name, link] of this.links)
      if (name.split(" ").includes(desktop.deviceId)) {
        // The links go before the new node comes: they are attached to the old one, and what is
        // still on its way in them must not arrive.
        link.close();
        this.links.delete(name);
      }
    desktop.start();
  }

  private connectOrCut(desktop: Desktop): void {
    const other = pick(
      this.random,
      this.desktops.filter((candidate) => candidate !== desktop),
    );
    const name = [desktop, other]
      .map(({ deviceId }) => deviceId)
      .sort()
      .join(" ");
    const known = this.links.get(name);
    if (known) {
      known.close();
      this.links.delete(name);
      return;
    }
    const wire = new BadWire(this.random);
    const [end] = desktop.connect(other, wire);
    this.links.set(name, { wire, close: end.close });
  }

  /** Everybody is well connected until nothing is new any more. */
  async comeTogether(): Promise<void> {
    // Edits that were begun get their end first. Then the bad links are closed, and what they
    // still held back is lost; the new links, one for each pair, deliver promptly and in order.
    await settle();
    for (const link of this.links.values()) link.close();
    for (const [index, desktop] of this.desktops.entries())
      for (const other of this.desktops.slice(index + 1)) desktop.connect(other);
    // Six rounds move the clock by 90 seconds in all, with a refresh in each, so that what waits
    // for time to pass gets its turn.
    for (let round = 0; round < 6; round++) {
      await settle(8);
      this.clock.advance(15_000);
      for (const { node } of this.desktops) node.refresh();
    }
    await settle(8);
  }

  findFaults(): string[] {
    const faults: string[] = [];
    const [first, ...others] = this.desktops as [Desktop, ...Desktop[]];
    // Compared as text, so even the same content with its keys in another order counts as a
    // difference. The later checks look only at the first computer, which is enough where the
    // states are equal.
    const state = JSON.stringify(first.node.state);
    for (const other of others)
      if (JSON.stringify(other.node.state) !== state) faults.push(`${other.deviceId} holds something else`);
    const { document } = first.node.view;
    const notes = [document.live, ...document.pins];
    const texts = notes.map(({ text }) => text).join("|");
    const history = Object.values(first.node.state.document.history)
      .map((register) => register.at(-1)!.value.note.text)
      .join("|");
    for (const { id, text } of notes)
      if (id.startsWith("group-conflict:")) faults.push(`a conflict: ${text}`);
    for (const [typed, { isKept, isDeleted }] of this.letters) {
      // A letter that stands once splits the texts into two parts, which makes 1. It is counted
      // over the live note and the pins together, so a copy in a second note is found as well.
      const times = texts.split(typed).length - 1;
      if (times > 1) faults.push(`${typed} is there ${times} times: ${texts}`);
      // A missing letter is a fault only if it was stored and nobody erased it. One that is in the
      // history isn't lost.
      if (times === 0 && isKept && !isDeleted && !history.includes(typed))
        faults.push(`${typed} is lost: ${texts} / ${history}`);
    }
    for (const desktop of this.desktops)
      if (desktop.errors.length > 0) faults.push(`${desktop.deviceId}: ${desktop.errors[0]}`);
    return faults;
  }
}

/**
 * Plays one life and returns what is wrong at its end. The same seed and number of steps make the
 * same choices; with isTold the log also has what each computer shows after each step.
 */
export async function writeTogether(
  seed: number,
  isTold = false,
  steps = 80,
): Promise<{ faults: string[]; log: string[] }> {
  const people = new People(seed, isTold);
  for (let step = 0; step < steps; step++) await people.act();
  await people.comeTogether();
  const faults = people.findFaults();
  for (const { node } of people.desktops) node.close();
  return { faults, log: people.log };
}
