/*
 * Plays random editing, pairing, merging and removal on a few simulated computers and reports what
 * got lost, came back or differs at the end. liveThrough drives it: act lets one computer do
 * something per step, findLawBreaks tries the merge on states that have drifted apart, settle
 * exchanges states until nothing changes, and findFaults compares the outcome with the Chronicle.
 * The actions share that Chronicle and one random source, so adding or moving a random draw
 * changes what a seed plays. Typing, deleting and restoring must be recorded there, or their loss
 * goes unseen.
 */
import { createRandom, pick, type Random } from "@vantorel/testing";
import { MAX_AUTO_DELETED_NOTES } from "../../../src/document/history.js";
import {
  activeGroupControlMembers,
  GroupControlError,
  type GroupSyncState,
  materializeGroupDocumentReplica,
  mergeGroupSyncStates,
  removeGroupControlMember,
  renameGroupControlMember,
} from "../../../src/group/index.js";
import type { NuvrelNote } from "../../../src/note/types.js";
import { canonicalJson } from "../../../src/values/canonicalJson.js";
import { Computer, emptyNote, overTheWire } from "./computers.js";

/** What computers did, as far as it can be told at the end whether it lasted. */
class Chronicle {
  /** Word to who typed it and the note in which it stands. */
  readonly words = new Map<string, { writer: Computer; origin: string }>();
  /** Notes that somebody deleted, by what they are in every group. */
  readonly deleted = new Map<string, Set<Computer>>();
  /** Entries that somebody took back from the history, by their time. */
  readonly restored = new Map<number, Computer>();
  private count = 0;

  /**
   * One counter serves words, ids and times, so no word comes twice and a later edit has a later
   * time: if a word gets 7, its updatedAt is 8.
   */
  next = (): number => ++this.count;
}

/**
 * An id that the computer's document doesn't know stands for itself, so a word or a deletion still
 * gets a key.
 */
const originOf = (computer: Computer, id: string): string => computer.state.document.notes[id]?.origin ?? id;

/**
 * `observed` may be older than the computer's state: act passes the one from before a receive, to
 * play typing that began before the merge came in.
 */
function type(chronicle: Chronicle, computer: Computer, random: Random, observed = computer.state): void {
  const { document } = materializeGroupDocumentReplica(observed.document);
  // The live note stands twice in the list: with two pins it is picked in 2 of 4 cases.
  const note = pick(random, [document.live, document.live, ...document.pins]);
  const word = `w${chronicle.next()}`;
  // The trim drops the blank that an empty note would put in front: "" and w5 give "w5".
  const write = (other: NuvrelNote) =>
    other.id === note.id
      ? { ...other, text: `${computer.fullText(other)} ${word}`.trim(), updatedAt: chronicle.next() }
      : other;
  computer.edit(
    (before) => {
      const live = write(before.live);
      return { ...before, live, active: live, pins: before.pins.map(write) };
    },
    [],
    observed,
  );
  // After an edit of an older state the note may be missing from the current one. Such a word is
  // not recorded, as findFaults would otherwise demand a word without a note to stand in.
  if (computer.state.document.notes[note.id])
    chronicle.words.set(word, { writer: computer, origin: originOf(computer, note.id) });
}

/**
 * Keeps who deleted the note as well: findFaults blames a computer for showing a note it deleted
 * itself, while a lost word is excused by anybody's deletion.
 */
function bury(chronicle: Chronicle, computer: Computer, note: NuvrelNote): void {
  const origin = originOf(computer, note.id);
  chronicle.deleted.set(origin, (chronicle.deleted.get(origin) ?? new Set()).add(computer));
}

/** The timer empties the live note, or a pin is deleted by hand. */
function clear(chronicle: Chronicle, computer: Computer, random: Random): void {
  const { live, pins } = computer.view.document;
  // With one pin the live note is picked with a chance of 0.5 + 0.5 × 0.5 = 0.75.
  const note = random() < 0.5 ? live : pick(random, [live, ...pins]);
  if (note.text === "") return;
  bury(chronicle, computer, note);
  computer.edit(
    (before) => {
      const empty = emptyNote(before.live.id);
      const isLive = note.id === before.live.id;
      return {
        ...before,
        ...(isLive && { live: empty, active: empty }),
        pins: before.pins.filter(({ id }) => id !== note.id),
      };
    },
    [note.id],
    computer.state,
    (history) => {
      // The number serves as the entry's id and as the key by which restore records its return.
      // The new entry stands first, so a full history drops one from its far end.
      const deletedAt = chronicle.next();
      const entry = { id: `h${deletedAt}`, note, deletedAt, autoClearSeconds: 30 as const };
      return [entry, ...history].slice(0, MAX_AUTO_DELETED_NOTES);
    },
  );
}

/** Somebody takes a note back from the history. */
function restore(chronicle: Chronicle, computer: Computer, random: Random): void {
  const { history } = computer.view;
  if (history.length === 0) return;
  const entry = pick(random, history);
  const text = `${entry.note.text} restored${chronicle.next()}`;
  // The pin needs a new id: under the old one findFaults would take it for the deleted note.
  const pin = { ...entry.note, id: `note-${chronicle.next()}`, text };
  computer.edit(
    (before) => ({ ...before, pins: [pin, ...before.pins] }),
    [],
    computer.state,
    (known) => known.filter(({ id }) => id !== entry.id),
  );
  // If two computers restore the same entry, the later one replaces the earlier here, and
  // findFaults checks that one.
  chronicle.restored.set(entry.deletedAt, computer);
}

function saveLive(chronicle: Chronicle, computer: Computer): void {
  const live = emptyNote(`note-${chronicle.next()}`);
  computer.edit((before) =>
    before.live.text === "" ? before : { ...before, live, active: live, pins: [before.live, ...before.pins] },
  );
}

const decorate = (chronicle: Chronicle, computer: Computer, random: Random) =>
  computer.edit((before) => {
    const color = pick(random, ["yellow", "green", null] as const);
    // There are five ids, d0 to d4, so computers often draw under the same one. A drawing replaces
    // its namesake, and in about 4 of 10 cases the namesake is just removed.
    const drawing = {
      id: `d${Math.floor(random() * 5)}`,
      kind: "pen" as const,
      points: [{ x: random(), y: 0 }],
      color: "#fff",
      opacity: 1,
      width: 0.01,
    };
    const others = before.live.drawings.filter(({ id }) => id !== drawing.id);
    const drawings = random() < 0.6 ? [...others, drawing] : others;
    const live = { ...before.live, color, drawings, updatedAt: chronicle.next() };
    const autoClearSeconds = pick(random, [0, 15, 30] as const);
    return { ...before, live, active: live, autoClearSeconds, autoClearDeadline: null };
  });

const isTooLarge = (error: unknown) =>
  error instanceof GroupControlError && error.code === "capacity-exceeded";

/** Runs `exchange`; groups of more than five may refuse each other until somebody is removed. */
function unlessTooLarge(exchange: () => void): boolean {
  try {
    exchange();
    return true;
  } catch (error) {
    if (!isTooLarge(error)) throw error;
    return false;
  }
}

const removeMember = (chronicle: Chronicle, computer: Computer, random: Random) => {
  // The target can be the computer itself, which then leaves the group. The control part alone
  // changes; the document stays as it was.
  const target = pick(random, activeGroupControlMembers(computer.state.control));
  const control = removeGroupControlMember(
    computer.state.control,
    computer.member,
    target,
    `remove ${chronicle.next()}`,
  );
  computer.state = { ...computer.state, control };
};

function act(chronicle: Chronicle, computers: readonly Computer[], random: Random): void {
  const computer = pick(random, computers);
  const other = pick(
    random,
    computers.filter((candidate) => candidate !== computer),
  );
  const now = 10_000 + chronicle.next();
  // One draw chooses the action, and the limits add up: 0.35 to 0.42 clears in 7 of 100 cases, and
  // what is left from 0.73 on, 27 of 100, receives.
  const chance = random();
  if (!computer.isMember) {
    if (chance < 0.5) computer.startAlone(now);
  } else if (chance < 0.3) type(chronicle, computer, random);
  else if (chance < 0.35) {
    const observed = computer.state;
    if (computer.lists(other) && other.lists(computer)) unlessTooLarge(() => computer.receive(other));
    // The receive may have ended the membership or moved the computer to another group, and then
    // the observed document is no base for an edit of the current one.
    if (computer.isMember && observed.document.groupId === computer.state.document.groupId)
      type(chronicle, computer, random, observed);
  } else if (chance < 0.42) clear(chronicle, computer, random);
  else if (chance < 0.45) restore(chronicle, computer, random);
  else if (chance < 0.5) saveLive(chronicle, computer);
  else if (chance < 0.55) decorate(chronicle, computer, random);
  else if (chance < 0.65) {
    if (other.isMember) unlessTooLarge(() => computer.pair(other, now, random() < 0.8));
  } else if (chance < 0.69) {
    const target = pick(random, activeGroupControlMembers(computer.state.control));
    const name = `Name ${now}`;
    const control = renameGroupControlMember(
      computer.state.control,
      computer.member,
      target,
      name,
      `rename ${now}`,
    );
    computer.state = { ...computer.state, control };
  } else if (chance < 0.73) removeMember(chronicle, computer, random);
  else if (computer.lists(other) && other.lists(computer)) unlessTooLarge(() => computer.receive(other));
}

/** Everybody hears everybody until nothing is new. Where a group is too large, somebody is removed. */
function settle(chronicle: Chronicle, computers: readonly Computer[], random: Random): string[] {
  // The limit turns an exchange that would go on forever into a fault instead of a test that
  // hangs.
  for (let round = 0; round < 60; round++) {
    const before = computers.map((computer) => computer.text).join();
    for (const computer of computers)
      for (const other of computers) {
        if (other === computer || !computer.lists(other) || !other.lists(computer)) continue;
        // A refused exchange costs a member its place, so that a later round has a smaller group
        // to join.
        if (!unlessTooLarge(() => computer.receive(other))) removeMember(chronicle, computer, random);
      }
    if (computers.map((computer) => computer.text).join() === before) return [];
  }
  return ["they never come to rest"];
}

function findFaults(chronicle: Chronicle, computers: readonly Computer[]): string[] {
  const faults: string[] = [];
  for (const computer of computers) {
    // Computers that don't list each other may differ. A pair that does is compared from both
    // sides, so one difference is reported twice.
    for (const other of computers)
      if (computer.lists(other) && other.lists(computer) && computer.text !== other.text)
        faults.push(`${computer.deviceId} and ${other.deviceId} hold different states`);
    const { live, pins } = computer.view.document;
    const shown = [live, ...pins];
    for (const { id } of shown)
      if (chronicle.deleted.get(originOf(computer, id))?.has(computer))
        faults.push(`${computer.deviceId} shows the deleted note ${id}`);
    for (const { note, deletedAt } of computer.view.history)
      if (chronicle.restored.get(deletedAt) === computer)
        faults.push(`${computer.deviceId} has "${note.text}" in the history again`);
    // Whole words are compared, since w1 would also be found inside w12.
    const texts = new Set(shown.flatMap((note) => computer.fullText(note).split(" ")));
    for (const [word, { writer, origin }] of chronicle.words)
      if (writer === computer && !chronicle.deleted.has(origin) && !texts.has(word))
        faults.push(`${computer.deviceId} has lost its ${word} in ${origin}`);
  }
  return faults;
}

/** A random life of three to six computers. Returns what went wrong. */
export function liveThrough(seed: number, steps = 60): { faults: string[]; computers: Computer[] } {
  const random = createRandom(seed);
  const chronicle = new Chronicle();
  // The random number stays below 1, so this gives 3 to 6 computers.
  const computers = Array.from({ length: 3 + Math.floor(random() * 4) }, (_, index) => new Computer(index));
  for (let step = 0; step < steps; step++) act(chronicle, computers, random);
  // The laws are checked before settle, which changes the computers and brings their states
  // together; equal states would tell little about the merge.
  const faults = [...findLawBreaks(computers), ...settle(chronicle, computers, random)];
  return { faults: [...faults, ...findFaults(chronicle, computers)], computers };
}
/** Joins the states of those who list each other in every order and each twice; answers with what differs. */
function findLawBreaks(computers: readonly Computer[]): string[] {
  const breaks: string[] = [];
  const join = (left: GroupSyncState, right: GroupSyncState, from: Computer) =>
    mergeGroupSyncStates(left, overTheWire(right), from);
  const expectSame = (law: string, left: GroupSyncState, right: GroupSyncState) => {
    if (canonicalJson(left) !== canonicalJson(right)) breaks.push(`joining is not ${law}`);
  };
  // The group is also compared with itself, so a computer that no longer lists itself is left out.
  const know = (...group: Computer[]) => group.every((one) => group.every((other) => one.lists(other)));
  for (const a of computers)
    for (const b of computers) {
      if (a === b || !know(a, b)) continue;
      // A refusal for size ends the checks of this pair, but breaks already found stay. The joined
      // states are not stored, so the computers remain as they were.
      unlessTooLarge(() => {
        const both = join(a.state, b.state, b);
        expectSame("commutative", both, join(b.state, a.state, a));
        if (know(a, a)) expectSame("idempotent", both, join(both, both, a));
        // Compares (a + b) + c with a + (b + c); the second sum is handed to a as coming from b.
        for (const c of computers.filter((other) => other !== a && other !== b && know(a, b, other)))
          expectSame("associative", join(both, c.state, c), join(a.state, join(b.state, c.state, c), b));
      });
    }
  return breaks;
}
