import fc from "fast-check";
import { type LiveDocument, MEDIA_PLACEHOLDER, type NuvrelNote } from "../../src/index.js";
import { liveDocument } from "../document/samples.js";
import { asset, note, path } from "../note/samples.js";

/** One thing that somebody does on a device, given a number of its own to leave a mark with. */
type Edit = (document: LiveDocument, mark: string) => LiveDocument;

const blank = (id: string, mark: string) => note({ id, updatedAt: mark.length });

/** Changes the note at a place that counts round the live note and the pins. */
const changeNote =
  (place: number, change: (note: NuvrelNote, mark: string) => NuvrelNote): Edit =>
  (document, mark) => {
    const target = place % (document.pins.length + 1);
    const edit = (candidate: NuvrelNote, index: number) =>
      index === target ? change(candidate, mark) : candidate;
    return {
      ...document,
      live: edit(document.live, 0),
      pins: document.pins.map((pin, index) => edit(pin, index + 1)),
    };
  };

/** Types a word in front of, behind or between the words that are there. */
const type = (place: number, position: number) =>
  changeNote(place, (target, mark) => {
    const words = target.text.split(" ");
    words.splice(position % (words.length + 1), 0, mark);
    return bindImages({ ...target, text: words.join(" ") });
  });

const addImage = (place: number) =>
  changeNote(place, (target, mark) =>
    bindImages({
      ...target,
      text: `${target.text} ${MEDIA_PLACEHOLDER}`,
      attachments: [...target.attachments, asset({ id: `image-${mark}` })],
    }),
  );

/** The n-th attachment stands on the n-th placeholder. */
function bindImages(target: NuvrelNote): NuvrelNote {
  const places = [...target.text.matchAll(new RegExp(MEDIA_PLACEHOLDER, "g"))];
  const attachments = places.map((place, index) => ({
    ...target.attachments[index]!,
    textOffset: place.index,
  }));
  return { ...target, attachments: attachments as NuvrelNote["attachments"] };
}

const edits: fc.Arbitrary<Edit> = fc.oneof(
  { weight: 4, arbitrary: fc.tuple(fc.nat(4), fc.nat(4)).map(([place, position]) => type(place, position)) },
  fc.nat(4).map(addImage),
  fc.nat(4).map((place) =>
    changeNote(place, (target, mark) => ({
      ...target,
      drawings: [...target.drawings, path({ id: `path-${mark}` })],
    })),
  ),
  fc.nat(4).map((place) => changeNote(place, (target) => ({ ...target, text: "", attachments: [] }))),
  fc.tuple(fc.nat(4), fc.nat(9)).map(([place, updatedAt]) => changeNote(place, (n) => ({ ...n, updatedAt }))),
  fc.constantFrom("pink" as const, null).map((color) => changeNote(0, (target) => ({ ...target, color }))),
  fc.nat(3).map(
    (place): Edit =>
      (document) => ({ ...document, pins: document.pins.filter((_, index) => index !== place) }),
  ),
  // Saves the live note to the board, or throws it away, and begins a new one.
  fc.boolean().map(
    (isSaved): Edit =>
      (document, mark) => ({
        ...document,
        live: blank(`live-${mark}`, mark),
        pins: isSaved ? [document.live, ...document.pins] : document.pins,
      }),
  ),
  fc.nat(3).map(
    (place): Edit =>
      (document) => {
        const pin = document.pins[place];
        if (!pin) return document;
        return {
          ...document,
          live: pin,
          pins: document.pins.map((other) => (other === pin ? document.live : other)),
        };
      },
  ),
  // A note that both sides may create, as when both restore one from the history.
  fc.constantFrom("x", "y").map(
    (id): Edit =>
      (document, mark) => {
        const isTaken = [document.live, ...document.pins].some((other) => other.id === id);
        return isTaken ? document : { ...document, pins: [...document.pins, note({ id, text: mark })] };
      },
  ),
  fc.constantFrom(0, 15, 60).map(
    (seconds): Edit =>
      (document) => ({
        ...document,
        autoClearSeconds: seconds as LiveDocument["autoClearSeconds"],
        autoClearDeadline: seconds === 0 ? null : seconds * 1000,
      }),
  ),
);

const applyEdits = (
  start: LiveDocument,
  steps: readonly Edit[],
  device: string,
  open: number,
): LiveDocument => {
  const edited = steps.reduce((document, edit, index) => edit(document, `${device}${index}`), start);
  const notes = [edited.live, ...edited.pins];
  return { ...edited, active: notes[open % notes.length]!, version: start.version + steps.length };
};

/** A document and what two devices made of it, each without knowledge of the other. Nothing is shared by reference. */
export const divergedDocuments = fc
  .record({
    before: fc.array(edits, { maxLength: 6 }),
    current: fc.array(edits, { maxLength: 6 }),
    incoming: fc.array(edits, { maxLength: 6 }),
    open: fc.array(fc.nat(3), { minLength: 3, maxLength: 3 }),
  })
  .map(({ before, current, incoming, open }) => {
    const start = liveDocument({ pins: [note({ id: "p", text: "p" }), note({ id: "q", text: "q" })] });
    const base = applyEdits(start, before, "base", open[0]!);
    return structuredClone({
      base,
      current: applyEdits(base, current, "ours", open[1]!),
      incoming: applyEdits(base, incoming, "theirs", open[2]!),
    });
  });

/** Every word, image and drawing in a document's notes. */
export const contentOf = ({ live, pins }: LiveDocument): Set<string> =>
  new Set(
    [live, ...pins].flatMap((item) => [
      ...item.text.split(/[\s\uFFFC]+/).filter((word) => word !== ""),
      ...item.attachments.map(({ id }) => id),
      ...item.drawings.map(({ id }) => id),
    ]),
  );
