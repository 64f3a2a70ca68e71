import {
  addsContent,
  isValidLiveDocument,
  type LiveDocument,
  MAX_SYNC_PINS,
  type NoteColor,
  type NuvrelNote,
} from "@vantorel/protocol";
import type { KeepElsewhere } from "../sync/document/joinDocuments.js";
import {
  addConflictCopy,
  chooseRelocatedLiveNote,
  mergeRelocatedPin,
  type RelocatedLiveChoice,
} from "./relocatedNotes.js";

/**
 * One document with everything from both. Conflict copies that a full board has no place for go to `keepElsewhere`. Throws
 * when it is still more than a document holds; nothing else may be left out to make it fit.
 */
export function mergeRelocatedDocuments(
  canonical: LiveDocument,
  shadow: LiveDocument,
  keepElsewhere?: KeepElsewhere,
): LiveDocument {
  const choice = chooseLiveNote(canonical, shadow);
  const live = choice.note;
  const pins = [...canonical.pins];
  for (const pin of shadow.pins) mergeRelocatedPin(pins, pin, shadow.defaultColor);
  if (live !== canonical.live && holds(shadow.pins, canonical.live))
    continueAsPin(pins, canonical.live, canonical.defaultColor);
  if (live !== shadow.live && holds(canonical.pins, shadow.live))
    continueAsPin(pins, shadow.live, shadow.defaultColor);
  else if (choice.preserveShadowConflict) addConflictCopy(pins, shadow.live, shadow.defaultColor);
  separateFromLive(pins, canonical, live);
  if (keepElsewhere) moveOverflow(pins, [...canonical.pins, ...shadow.pins], keepElsewhere);
  if (pins.length > MAX_SYNC_PINS) throw new Error("Relocated document exceeds the safe Pin limit.");

  const isTimerOff = canonical.autoClearSeconds === 0 || shadow.autoClearSeconds === 0;
  const openPin =
    canonical.active.id === canonical.live.id ? undefined : pins.find(({ id }) => id === canonical.active.id);
  const merged: LiveDocument = {
    ...canonical,
    live,
    active: openPin ?? live,
    pins,
    defaultColor: choice.winner === "shadow" ? shadow.defaultColor : canonical.defaultColor,
    ...(isTimerOff && { autoClearSeconds: 0, autoClearDeadline: null }),
    version: Math.max(canonical.version, shadow.version),
  };
  if (!isValidLiveDocument(merged)) throw new Error("Relocated document is invalid.");
  return merged;
}

const holds = (pins: readonly NuvrelNote[], { id }: NuvrelNote): boolean => pins.some((pin) => pin.id === id);

/** Takes the newest conflict copies off a board that is too full. */
function moveOverflow(pins: NuvrelNote[], known: readonly NuvrelNote[], keepElsewhere: KeepElsewhere): void {
  const knownIds = new Set(known.map(({ id }) => id));
  for (let place = pins.length - 1; place >= 0 && pins.length > MAX_SYNC_PINS; place--)
    if (!knownIds.has(pins[place]!.id)) keepElsewhere(pins.splice(place, 1)[0]!);
}

/** A live note that was saved as a pin on the other side goes on as that pin, with what was written in it since. */
function continueAsPin(pins: NuvrelNote[], live: NuvrelNote, defaultColor: NoteColor): void {
  const place = pins.findIndex(({ id }) => id === live.id);
  const pin = pins[place]!;
  const { layout: _layout, ...content } = live;
  const written: NuvrelNote = {
    ...content,
    color: pin.color,
    ...(pin.layout && { layout: pin.layout }),
  };
  if (live.updatedAt >= pin.updatedAt && !addsContent(pin, [written])) pins[place] = written;
  else mergeRelocatedPin(pins, written, defaultColor);
}

/** No pin may have the live note's id: one that does gets another and keeps its place. */
function separateFromLive(pins: NuvrelNote[], { defaultColor }: LiveDocument, live: NuvrelNote): void {
  const place = pins.findIndex(({ id }) => id === live.id);
  if (place < 0) return;
  const [pin] = pins.splice(place, 1);
  const end = pins.length;
  addConflictCopy(pins, pin!, defaultColor);
  pins.splice(place, 0, ...pins.splice(end));
}

function chooseLiveNote(canonical: LiveDocument, shadow: LiveDocument): RelocatedLiveChoice {
  if (holds(canonical.pins, shadow.live))
    return { note: canonical.live, winner: "canonical", preserveShadowConflict: false };
  if (holds(shadow.pins, canonical.live))
    return { note: shadow.live, winner: "shadow", preserveShadowConflict: false };
  return chooseRelocatedLiveNote(canonical.live, shadow.live);
}
