import { MEDIA_PLACEHOLDER, NOTE_COLORS, type NuvrelNote } from "@vantorel/protocol";
import { type CSSProperties, memo, type ReactNode, useCallback, useSyncExternalStore } from "react";
import { useBoardScreen } from "../BoardContext.js";
import { scalePinLayoutToWidth } from "../geometry/cardSize.js";
import { trimPinForDisplay } from "../geometry/contentKey.js";
import { PinDrawingPreview } from "../preview/PinDrawingPreview.js";
import { PinNotePreview } from "../preview/PinNotePreview.js";
import styles from "./PinCard.module.css";

export interface PinCardProps {
  pin: NuvrelNote;
  left: number;
  top: number;
  width: number;
  height: number;
  /** Cards with a higher one lie above the others. */
  level: number;
  isSelected: boolean;
  isEditing: boolean;
  onContentHeight: (id: string, height: number) => void;
  /** The editor, and what can be done with the card once it was near the window. */
  children?: ReactNode;
}

/** Characters of a pin's text that tell it from the others when it is read out. */
const DESCRIBED = 80;

/** A saved pin as paper on the board. What is done to it, the board hears from the events. */
export const PinCard = memo(function PinCard({ pin, left, top, width, height, ...card }: PinCardProps) {
  const { contents } = useBoardScreen();
  const { id } = pin;
  const isFilled = useSyncExternalStore(
    useCallback((listener) => contents.subscribe(id, listener), [contents, id]),
    () => contents.isFilled(id),
  );
  const { isSelected, isEditing } = card;
  const color = pin.color ?? "default";
  return (
    <article
      className={styles.card}
      style={
        {
          // In whole units: the browser rounds the editor's place and the preview's text each in its own way.
          left: Math.round(left),
          top: Math.round(top),
          width,
          height,
          zIndex: card.level,
          "--fill": NOTE_COLORS[color],
        } as CSSProperties
      }
      data-pin-id={id}
      data-color={color}
    >
      <button
        type="button"
        className={styles.preview}
        aria-label="Select pin"
        aria-description={pin.text.slice(0, DESCRIBED).replaceAll(MEDIA_PLACEHOLDER, "")}
        aria-pressed={isSelected}
        aria-hidden={isEditing}
        tabIndex={isEditing ? -1 : undefined}
      >
        {isFilled && (
          <PinContentPreview
            pin={trimPinForDisplay(pin)}
            width={width}
            onContentHeight={isEditing ? undefined : card.onContentHeight}
          />
        )}
      </button>
      {(isFilled || isEditing) && card.children}
    </article>
  );
});

interface PinContentPreviewProps extends Pick<PinCardProps, "pin" | "width"> {
  /** Not while the pin is open: its editor also shows the blank lines at the end. */
  onContentHeight: PinCardProps["onContentHeight"] | undefined;
}

const PinContentPreview = memo(function PinContentPreview(props: PinContentPreviewProps) {
  const { pin, width, onContentHeight } = props;
  const { code, mediaAuth } = useBoardScreen();
  return (
    <>
      <PinNotePreview
        code={code}
        mediaAuth={mediaAuth}
        note={pin}
        surfaceWidth={width}
        onHeightChange={onContentHeight && ((height) => onContentHeight(pin.id, height))}
      />
      {pin.drawings.length > 0 && (
        <PinDrawingPreview drawings={pin.drawings} layout={scalePinLayoutToWidth(pin, width)} width={width} />
      )}
    </>
  );
});
