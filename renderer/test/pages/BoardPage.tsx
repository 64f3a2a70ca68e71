import type { AutoDeletedNote, LiveDocument, NuvrelNote } from "@vantorel/protocol";
import { useLayoutEffect, useReducer, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { PinBoard } from "../../src/screens/board/PinBoard.js";
import { DesktopWindowFrame } from "../../src/screens/frame/DesktopWindowFrame.js";
import { TestRoom } from "../screens/board/TestRoom.js";

/** What the tests see, and do beside what a user can. */
export interface BoardPageControl {
  room: TestRoom;
  /** Another device changes the document. */
  receive(change: (document: LiveDocument) => LiveDocument): void;
  /** Opens the board anew, with other pins where they are given. */
  open(pins?: NuvrelNote[], history?: AutoDeletedNote[]): void;
  /** What the window does with the board before it closes; true when that has to be sent. */
  leave(): boolean;
}

declare global {
  interface Window {
    board: BoardPageControl;
  }
}

const MEDIA_AUTH = { clientId: "desk", assetToken: null };

/** The whole board over a document that nobody else has. */
export function BoardPage() {
  const [{ room, key }, setOpened] = useState(() => ({ room: new TestRoom(), key: 0 }));
  const [, show] = useReducer((count: number) => count + 1, 0);
  const leaving = useRef(() => false);
  useLayoutEffect(() => {
    room.changed = show;
    window.board = {
      room,
      receive: (change) => flushSync(() => void room.host.setDocument(change)),
      open(pins = room.document.pins, history = []) {
        const opened = new TestRoom(pins);
        opened.history = history;
        flushSync(() => setOpened({ room: opened, key: key + 1 }));
      },
      leave: () => leaving.current(),
    };
  });
  return (
    <DesktopWindowFrame title="Pin Board" pinBoard>
      <PinBoard key={key} {...room.host} mediaAuth={MEDIA_AUTH} spellCheck={false} leaving={leaving} />
    </DesktopWindowFrame>
  );
}
