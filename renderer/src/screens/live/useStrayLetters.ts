import { useEffect, useEffectEvent } from "react";
import { isWrittenIn } from "../../controls/isWrittenIn.js";

/** The space bar presses buttons, and fields have letters of their own. */
const belongsElsewhere = ({ key, target }: KeyboardEvent): boolean =>
  isWrittenIn(target) || (key === " " && target !== document.body);

/** Who begins to write while a button still has the focus means the note: the first letter already arrives there. */
export function useStrayLetters(isEnabled: boolean, focusNote: () => void): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const isLetter = [...event.key].length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
    if (isEnabled && isLetter && !event.defaultPrevented && !belongsElsewhere(event)) focusNote();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener("keydown", listen);
    return () => window.removeEventListener("keydown", listen);
  }, []);
}
