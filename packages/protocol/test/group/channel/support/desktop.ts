import { findNote } from "../../../../src/document/findNote.js";
import type { LiveDocument } from "../../../../src/document/types.js";
import { remapRichTextAfterEdit } from "../../../../src/editing/richText/remapRichTextAfterEdit.js";
import { findTypedWords } from "../../../../src/editing/threeWayNote/findTextChanges.js";
import { GroupSyncNode, type GroupSyncView } from "../../../../src/group/channel/index.js";
import type { GroupSyncState } from "../../../../src/group/index.js";
import type { NuvrelNote, RichText, TextSelection } from "../../../../src/note/types.js";
import { hasSeenLetters, type Letters, writeLetters } from "../../../../src/texts/letters.js";
import { Runs } from "../../../../src/texts/runs.js";
import { Computer, documentOf, emptyNote, fingerprint, standaloneState } from "../../support/computers.js";
import { createLink, type Identity, type Wire } from "./links.js";

const EMPTY_LETTERS: Letters = { ground: "", runs: Runs.of([]), seen: new Map() };

/** The states of computers that have paired. */
export function createGroupStates(count: number, document?: LiveDocument): GroupSyncState[] {
  const computers = Array.from(
    { length: count },
    (_, index) => new Computer(index, standaloneState(index, index === 0 ? document : undefined)),
  );
  const [first, ...others] = computers as [Computer, ...Computer[]];
  for (const other of others) first.pair(other, 10_000);
  return computers.map(() => structuredClone(first.state));
}

/** A desktop without a network: its node, and a room that mirrors what the node shows. */
export class Desktop implements Identity {
  readonly deviceId: string;
  readonly fingerprintBase64: string;
  readonly errors: string[] = [];
  /** What is on the disk. */
  stored: GroupSyncState;
  node!: GroupSyncNode;
  room!: GroupSyncView;
  private count = 0;
  private busy = 0;
  /** Names of letters with lower numbers are used no more. */
  private parted = 0;
  /** Of the texts that the room has, by note id. */
  private letters: ReadonlyMap<string, Letters> = new Map();
  /** What has been in the live note, the newest first. */
  private readonly earlier: { text: string; letters: Letters }[] = [];
  private observed!: ReturnType<GroupSyncNode["observe"]>;

  constructor(
    readonly index: number,
    state: GroupSyncState,
    readonly now: () => number = Date.now,
  ) {
    this.deviceId = `pc${index}`;
    this.fingerprintBase64 = fingerprint(index);
    this.stored = state;
    this.start();
  }

  /** From the disk, as after a kill. */
  start(): void {
    this.node?.close();
    this.busy = 0;
    const node: GroupSyncNode = new GroupSyncNode({
      initialState: this.stored,
      localDeviceId: this.deviceId,
      createId: () => `${this.deviceId}-${++this.count}`,
      persist: (state) => {
        if (node !== this.node) throw new Error("killed");
        this.stored = state;
      },
      onState: () => this.mirror(),
      onError: (error) => {
        if (node === this.node) this.errors.push(error.message);
      },
      now: () => this.now(),
    });
    this.node = node;
    this.mirror();
  }

  mirror(): void {
    if (this.busy > 0) return;
    this.observed = this.node.observe();
    this.room = this.node.view;
    const letters = this.node.readLetters();
    // Another version may have what the room had, under names that mustn't be used twice.
    const isParted = ([id, own]: [string, Letters]) =>
      letters.has(id) && !hasSeenLetters(letters.get(id)!, own);
    // So may a note that has come under a new id.
    const isNew = (id: string) => !this.letters.has(id);
    if ([...this.letters].some(isParted) || [...letters.keys()].some(isNew)) this.parted = this.count;
    this.letters = letters;
    const { id, text } = this.room.document.live;
    if (text !== "") this.earlier.unshift({ text, letters: this.letters.get(id)! });
  }

  /** The letters of a note after an edit, as the relay names them. */
  private write(
    before: NuvrelNote | undefined,
    { id, text }: NuvrelNote,
    selected: TextSelection | undefined,
  ): Letters {
    const own = (before && this.letters.get(id)) ?? EMPTY_LETTERS;
    // Whoever was writing in a note that was cleared goes on in the next one with all of its text.
    const cleared = before?.text ? undefined : this.earlier.find((note) => text.includes(note.text));
    const letters = cleared ? { ...cleared.letters, ground: own.ground } : own;
    const author = `:window ${this.fingerprintBase64}`;
    const isOpen = (name: string) => name.endsWith(author) && Number.parseInt(name, 10) > this.parted;
    const name = [...letters.seen.keys()].find(isOpen) ?? `${++this.count}${author}`;
    const place = (text = "") => ({ text, attachments: [] });
    const changes = findTypedWords(place((cleared ?? before)?.text), place(text), { selected });
    return writeLetters(letters, changes, name);
  }

  connect(other: Desktop, wire?: Wire) {
    const ends = createLink(this, other, wire);
    this.node.attach(ends[0]);
    other.node.attach(ends[1]);
    return ends;
  }

  /** What the relay does with an edit: the room has it at once, the group as soon as it is stored. */
  async edit(
    change: (document: LiveDocument) => LiveDocument,
    deleted: readonly string[] = [],
    selected?: TextSelection,
  ): Promise<void> {
    const { room, observed, node } = this;
    const after = { ...change(room.document), version: room.document.version + 1 };
    const deletedPinIds = [...new Set([...room.deletedPinIds, ...deleted])];
    this.busy++;
    this.room = { ...room, document: after, deletedPinIds };
    const letters = new Map(this.letters);
    for (const note of [after.live, ...after.pins]) {
      const known = findNote(room.document, note.id);
      if (known?.text !== note.text) letters.set(note.id, this.write(known, note, selected));
    }
    this.letters = letters;
    try {
      await node.updateDocument(room.document, after, room.history, deletedPinIds, observed, letters);
    } finally {
      this.busy--;
      if (node === this.node) this.mirror();
    }
  }

  type(noteId: string, write: (text: string) => string, selected?: TextSelection): Promise<void> {
    const change = (document: LiveDocument) => {
      const typed = (note: NuvrelNote) => {
        if (note.id !== noteId) return note;
        const text = write(note.text);
        const richText = note.richText && remapRichTextAfterEdit(note.text, text, note.richText);
        return { ...note, text, ...(richText && { richText }), updatedAt: this.now() };
      };
      const live = typed(document.live);
      return { ...document, live, active: live, pins: document.pins.map(typed) };
    };
    return this.edit(change, [], selected);
  }

  /** Formats the live note, whose text may have any formatting. */
  format(change: (text: string, richText: RichText | undefined) => RichText): Promise<void> {
    return this.edit((document) => {
      const live = { ...document.live, richText: change(document.live.text, document.live.richText) };
      return { ...document, live, active: live };
    });
  }

  typeLive(write: (text: string) => string): Promise<void> {
    return this.type(this.room.document.live.id, write);
  }

  /** The timer empties the live note, or somebody deletes a pin. */
  delete(noteId: string): Promise<void> {
    return this.edit(
      (document) => {
        const live = document.live.id === noteId ? emptyNote(noteId) : document.live;
        return { ...document, live, active: live, pins: document.pins.filter(({ id }) => id !== noteId) };
      },
      [noteId],
    );
  }

  get text(): string {
    return this.node.view.document.live.text;
  }
}

export const createDesktops = (count: number, text = "", now?: () => number): Desktop[] => {
  const live = emptyNote("live", { text, createdAt: 1, updatedAt: 1 });
  return createGroupStates(count, documentOf(live)).map((state, index) => new Desktop(index, state, now));
};
