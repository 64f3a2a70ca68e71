import { useEffect, useEffectEvent } from "react";
import { isStrayLetter } from "../../controls/isWrittenIn.js";

/** Who begins to write while a button still has the focus means the note: the first letter already arrives there. */
export function useStrayLetters(isEnabled: boolean, focusNote: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (isEnabled && !event.defaultPrevented && isStrayLetter(event)) focusNote();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
