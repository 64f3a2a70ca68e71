import type { NuvrelNote, ValidPins } from "@vantorel/protocol";
import { LONG_TEXT, writePins } from "../../storage/writeWithNotes.js";

export interface MessageReader {
  /** The value of a message of the relay, as `JSON.parse` gives it. */
  read(text: string): unknown;
  /** The pins in that value that are known to be valid. */
  findValidPins(message: unknown): ValidPins;
}

const ALL: ValidPins = { has: () => true };
const NONE: ValidPins = { has: () => false };

const MARK = '"pins":';

/**
 * Each letter brings all saved pins again, and mostly the window shows the very same. Then their text is only compared,
 * and the message gets the window's own list: nobody needs to read, test or compare thousands of pins.
 */
export function createMessageReader(getShownPins: () => NuvrelNote[]): MessageReader {
  /** Writing a list to compare it pays only where it stays. */
  let seen: NuvrelNote[] | undefined;
  const shown = new WeakSet<object>();

  function readKnown(text: string, pins: NuvrelNote[]): unknown {
    const known = writePins(pins);
    const start = text.indexOf(MARK) + MARK.length;
    if (known.length < LONG_TEXT || start < MARK.length || !text.startsWith(known, start)) return undefined;
    const message = JSON.parse(`${text.slice(0, start)}null${text.slice(start + known.length)}`);
    // The mark may have been somewhere else than in the document.
    if (message?.document?.pins !== null) return undefined;
    message.document.pins = pins;
    shown.add(pins);
    return message;
  }

  return {
    read(text) {
      const pins = getShownPins();
      const hasStayed = pins === seen;
      if (text.length < LONG_TEXT) return JSON.parse(text);
      seen = pins;
      return (hasStayed && readKnown(text, pins)) || JSON.parse(text);
    },
    findValidPins(message) {
      const pins = (message as { document?: { pins?: object } } | null)?.document?.pins;
      return pins && shown.has(pins) ? ALL : NONE;
    },
  };
}
