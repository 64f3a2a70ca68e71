/*
 * Checks undo in a note that others may have changed since. mergeNoteThreeWay gets the note as it
 * should become, as it was right after the change, and as it is now, and takes back the difference
 * between the first two without touching later edits. repeatNoteChange does the same with added
 * knowledge of which letters are still the old ones. The cases cover images, single letters,
 * formatting and the other fields. Properties then check that the result is valid, shares no
 * objects with its input and keeps what another device typed.
 */
import fc from "fast-check";
import { describe, expect, test } from "vitest";
import {
  isValidNuvrelNoteForSync,
  mergeNoteThreeWay,
  type NuvrelNote,
  repeatNoteChange,
} from "../../../src/index.js";
import { asset, note, path } from "../../note/samples.js";
import { threeVersions, withImages } from "./samples.js";

/**
 * Puts the id of each image in place of its placeholder. The ids must be one character long, or
 * the offsets of later images would no longer fit.
 */
const readImages = ({ text, attachments }: NuvrelNote) =>
  attachments.reduce((read, { id, textOffset: at }) => read.slice(0, at) + id + read.slice(at! + 1), text);

describe("images", () => {
  // In the last case the image 1 has moved from the front to the end and "c" was typed behind it.
  // Undo takes the image back to the front and leaves the "c" where it is.
  test.each([
    // what happened, then: before, after, now, undone
    ["inserted, typing behind", "a", "a1", "a1b", "ab"],
    ["inserted, typing in front", "a", "a1", "ba1", "ba"],
    ["inserted into a stretch that changed elsewhere", "a", "ayy1", "azy1", "azy"],
    ["deleted, typing in front", "a1", "a", "ba", "ba1"],
    ["the first of two deleted, typing behind", "12a", "2a", "2ab", "12ab"],
    ["deleted with text that changed elsewhere", "a1c2", "ab2", "aZ2", "aZ21"],
    ["moved, typing behind", "1ab", "ab1", "ab1c", "1abc"],
  ])("undoing an image %s", (_, before, after, now, undone) => {
    // The state before the change is the target and the one after it the base, so the merge runs
    // the change backwards.
    const merged = mergeNoteThreeWay(withImages(before), withImages(after), withImages(now));
    expect(readImages(merged)).toBe(undone);
    expect(isValidNuvrelNoteForSync(merged)).toBe(true);
  });

  test("the end of an upload is no change of the image", () => {
    // Undo removes an image that was inserted while it was still uploading. If the finished upload
    // counted as somebody's later edit, the image would stay.
    const uploading = withImages("1", { attachments: [asset({ id: "1", uploadingDeviceId: "phone" })] });
    expect(mergeNoteThreeWay(note(), uploading, withImages("1a")).attachments).toEqual([]);
  });
});

describe("a letter is taken back by what is known of the texts", () => {
  // Each kept entry is an offset in the text of now, followed by the letters that still stand
  // there. The caret is an offset in the text after the change, right behind the typed letter. In
  // "oYaaab" a caret of 4 thus picks the middle "a" of three, and of "Yaa" one "a" is taken back.
  test.each([
    // where it stands, then: before, after, now, what is left, the caret, undone
    ["beside one that others have deleted and written again", "Ya", "YaX", "YaaX", ["0Y", "3X"], 3, "Yaa"],
    ["in a word in which others have replaced the rest", "Za", "ZaX", "YXZ", ["1X"], 3, "YZ"],
    ["among equal ones that others have deleted", "oYaab", "oYaaab", "Yaa", ["0Yaa"], 4, "Ya"],
    ["behind an image that others have replaced", "1 ", "1 a", "2 a", ["0\uFFFC a"], 3, "2 "],
  ] as const)("%s", (_, before, after, now, kept, caret, undone) => {
    const [target, base, current] = [before, after, now].map((text) => withImages(text));
    const left = kept.map((text) => ({
      from: base!.text.indexOf(text.slice(1)),
      to: Number(text[0]),
      length: text.length - 1,
    }));
    const { note } = repeatNoteChange(target!, base!, current!, { left, caret });
    expect(readImages(note)).toBe(undone);
    expect(isValidNuvrelNoteForSync(note)).toBe(true);
  });
});

const bold = (start: number, end: number) => ({
  version: 1 as const,
  ranges: [{ start, end, marks: { bold: true as const } }],
  paragraphs: [],
});

test("undo takes back formatting letter by letter, with what was typed on in it", () => {
  const [plain, formatted] = [note({ text: "word" }), note({ text: "word", richText: bold(0, 4) })];
  const typed = note({ text: "words", richText: bold(0, 5) });
  // The "s" was typed later and took on the bold of the word, so it loses it together with the
  // other letters.
  expect(mergeNoteThreeWay(plain, formatted, typed)).not.toHaveProperty("richText");
  const [before, after] = [
    note({ text: "bold word", richText: bold(0, 4) }),
    note({ text: "bold", richText: bold(0, 4) }),
  ];
  const now = note({ text: "so bold", richText: bold(3, 7) });
  // " word" comes back plain as it was, although it now follows a bold word that has moved by
  // three.
  expect(mergeNoteThreeWay(before, after, now)).toMatchObject({ text: "so bold word", richText: bold(3, 7) });
});

// Others have turned the "k" into an "m" since. That letter stays theirs, and only the deleted "
// with nuts" returns.
test("undo brings back what stood behind a word that others have replaced since", () => {
  const [before, after, now] = ["chocolate with nuts", "chokolate", "chomolate"].map((text) =>
    note({ text }),
  );
  expect(mergeNoteThreeWay(before!, after!, now!).text).toBe("chomolate with nuts");
});

// The target has no drawings and no layout, and the current note left both as in the base, so they
// go. Its own text, time and client id differ from the base and stay, so updatedAt is 3 and not 2.
test("other fields follow the target where the current note left them alone", () => {
  const base = note({ drawings: [path()], layout: { version: 1, width: 1, height: 1 } });
  const target = note({ color: "pink", updatedAt: 2 });
  const current = { ...base, text: "typed", updatedAt: 3, createdByClientId: "me" };
  const merged = note({ text: "typed", color: "pink", updatedAt: 3, createdByClientId: "me" });
  expect(mergeNoteThreeWay(target, base, current)).toStrictEqual(merged);
  expect(mergeNoteThreeWay(target, base, base)).toStrictEqual(target);
  // A target with another id is a different note, so the current one comes back unchanged.
  expect(mergeNoteThreeWay({ ...target, id: "other" }, base, current)).toStrictEqual(current);
});

describe("any three versions of a note", () => {
  test("merge into a valid note that shares nothing with them", () => {
    fc.assert(
      fc.property(threeVersions, ([target, base, current]) => {
        const before = structuredClone([target, base, current]);
        const merged = mergeNoteThreeWay(target, base, current);
        expect(isValidNuvrelNoteForSync(merged)).toBe(true);
        // Changing the merged items in place would show in the three inputs if any item were
        // shared with them.
        for (const item of [...merged.attachments, ...merged.drawings]) item.id += "changed";
        expect([target, base, current]).toEqual(before);
      }),
      { numRuns: 1500 },
    );
  });

  test("undoing a change never takes what another device typed since", () => {
    // Own words begin with x and those of the other device with z, so each word in the result can
    // be traced to its writer.
    const words = (mark: string) =>
      fc.array(fc.constantFrom(...["1", "2", "3"].map((word) => mark + word)), { maxLength: 4 });
    const edit = (text: string, at: number, removed: number, added: string[]) => {
      const all = text.split(" ");
      // A place behind the last word appends, and splice removes no more words than there are, so
      // any drawn numbers make a valid edit.
      all.splice(at, removed, ...added);
      return all.join(" ");
    };
    const change = (mark: string) => fc.tuple(fc.nat(4), fc.nat(3), words(mark));
    fc.assert(
      fc.property(change("x"), change("z"), (own, other) => {
        const before = "a b c d";
        const after = edit(before, ...own);
        const now = edit(after, ...other);
        const undone = mergeNoteThreeWay(note({ text: before }), note({ text: after }), note({ text: now }));
        // Asks only that each word is still found somewhere. Order and repeated words are left
        // open.
        for (const word of other[2]) expect(undone.text).toContain(word);
      }),
      { numRuns: 2000 },
    );
  });
});
