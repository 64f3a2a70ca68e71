/*
 * Checks how a remote document is played back as movement instead of jumping to its new state.
 * Received changes become timed frames, sampling the frames at a given moment picks a fraction,
 * and the interpolation turns that fraction into points, widths and erasures. Before that,
 * keepUnchangedNotes puts known objects back into a received document, so that unchanged parts can
 * be recognised by identity.
 */
import type { DrawingPath, LiveDocument, NuvrelNote, RichText } from "@vantorel/protocol";
import { expect, test } from "vitest";
import { keepUnchangedNotes } from "../../../src/sync/document/keepUnchangedNotes.js";
import {
  interpolateDrawings,
  interpolateRemoteDocument,
} from "../../../src/sync/playback/interpolateDrawings.js";
import {
  appendRemoteFrame,
  type RemotePlaybackFrame,
  sampleRemoteDocumentFrames,
} from "../../../src/sync/playback/remotePlayback.js";
import { documentOf, note, stroke } from "../../support/notes.js";

const drawn = (...drawings: DrawingPath[]): LiveDocument => documentOf(note("live", "", { drawings }));
const long = stroke("a", [0, 1, 2, 3, 4, 5, 6, 7]);
const xs = ({ points }: DrawingPath) => points.map(({ x }) => x);

test("a first piece is drawn over 80 ms, 96 ms behind; then nothing is left to do", () => {
  const [before, after] = [drawn(), drawn(long)];
  const frames = appendRemoteFrame([], before, after, 1000);
  const shownAt = (now: number) =>
    sampleRemoteDocumentFrames(frames, now).document?.live.drawings[0]?.points.length;
  // Drawing runs from 1016 to 1096. At 1017 the minimum of two points appears, at 1056 half of the
  // 80 ms has passed and 4 of 8 points show, and at 1095 the count has already been rounded to 8.
  expect([1000, 1016, 1017, 1056, 1095].map(shownAt)).toEqual([undefined, undefined, 2, 4, 8]);
  expect(sampleRemoteDocumentFrames(frames, 1096)).toEqual({ document: after, frames: [] });
});

test("pieces that come at once have times of their own, and only the newest six are kept", () => {
  let frames: readonly RemotePlaybackFrame[] = [];
  // The same arrival time is passed nine times, so distinct values of "at" have to come from
  // appendRemoteFrame itself.
  for (let piece = 0; piece < 9; piece++) frames = appendRemoteFrame(frames, drawn(), drawn(long), 1000);
  expect(frames).toHaveLength(6);
  expect(new Set(frames.map(({ at }) => at)).size).toBe(6);
});

// The columns are the earlier drawings, the later ones, the fraction of the way and the x values
// expected. Growing from 2 to 8 points gives 2 + 6 × 0.5 = 5 points halfway. A moved stroke with
// an equal number of points is blended point by point: 0 to 1 gives 0.5, and 1 to 3 gives 2. A
// removed drawing is listed behind those that remain.
test.each<[string, DrawingPath[], DrawingPath[], number, number[][]]>([
  ["a stroke that goes on grows", [stroke("a", [0, 1])], [long], 0.5, [[0, 1, 2, 3, 4]]],
  ["one that is taken back shrinks", [long], [stroke("a", [0, 1])], 0.5, [[0, 1, 2, 3, 4]]],
  ["a moved one moves", [stroke("a", [0, 1])], [stroke("a", [1, 3])], 0.5, [[0.5, 2]]],
  [
    "one that became another changes halfway",
    [stroke("a", [5, 6, 7])],
    [stroke("a", [0, 1])],
    0.4,
    [[5, 6, 7]],
  ],
  ["a new one begins with two points", [], [long], 0.01, [[0, 1]]],
  ["a new shape waits for the middle", [], [stroke("a", [0, 1], { kind: "shape", shape: "line" })], 0.49, []],
  ["a removed one stays until the end", [stroke("b", [1])], [stroke("a", [0, 1])], 0.9, [[0, 1], [1]]],
  ["at the end it is gone", [stroke("b", [1])], [stroke("a", [0, 1])], 1, [[0, 1]]],
])("%s", (_name, earlier, later, fraction, shown) => {
  expect(interpolateDrawings(earlier, later, fraction).map(xs)).toEqual(shown);
});

test("pressure, width and what was erased follow", () => {
  const erasure = (points: number) => ({
    id: "e",
    radius: points,
    points: stroke("e", [0, 1, 2, 3]).points.slice(0, points),
  });
  // Halfway, width 1 to 3 gives 2, and the erasure's radius and point count go from 2 to 4 and
  // give 3. A pressure of 0.75 on the way to 1 means that the start counts as 0.5.
  const from = stroke("a", [0], { width: 1, erasures: [erasure(2)] });
  const to = {
    ...stroke("a", [0], { width: 3, erasures: [erasure(4)] }),
    points: [{ x: 0, y: 0, pressure: 1 }],
  };
  expect(interpolateDrawings([from], [to], 0.5)).toMatchObject([
    { width: 2, points: [{ pressure: 0.75 }], erasures: [{ radius: 3, points: { length: 3 } }] },
  ]);
});

test("another open note is shown without a way between, and unchanged drawings stay the same objects", () => {
  const before = drawn(long, stroke("b", [0]));
  // The clone has new objects throughout, as a parsed message would. The toBe checks below
  // therefore pass only if the former drawing is put back in place of its equal copy.
  const received = structuredClone(drawn(long, stroke("b", [0, 1])));
  const kept = keepUnchangedNotes(before, received);
  const half = interpolateRemoteDocument(before, kept, 0.5);
  expect([kept.live.drawings[0], half.live.drawings[0]]).toEqual([long, long]);
  expect(kept.live.drawings[0]).toBe(long);
  expect(half.live.drawings[0]).toBe(long);
  expect(half.active).toBe(half.live);
  // The live note has another id here, so there is nothing to blend and the received document is
  // returned as it is.
  const other = documentOf(note("other"));
  expect(interpolateRemoteDocument(before, other, 0.5)).toBe(other);
});

test("a confirmed note has another time and keeps its parts; what others changed in it is new", () => {
  const richText: RichText = {
    version: 1,
    ranges: [{ start: 0, end: 5, marks: { bold: true } }],
    paragraphs: [],
  };
  const before = note("live", "Words", { richText });
  // Cloning removes shared identity here too, so a reused richText or attachments object must come
  // from the note before, even though updatedAt differs.
  const receive = (changes: Partial<NuvrelNote>) => {
    const received = structuredClone({ ...before, ...changes });
    return keepUnchangedNotes(documentOf(before), documentOf(received)).live;
  };
  const confirmed = receive({ updatedAt: 2 });
  expect(confirmed).toEqual({ ...before, updatedAt: 2 });
  expect(confirmed.richText).toBe(richText);
  expect(confirmed.attachments).toBe(before.attachments);
  const changed = { text: "Other", richText: { ...richText, ranges: [] } };
  expect(receive(changed)).toEqual({ ...before, ...changed });
});
