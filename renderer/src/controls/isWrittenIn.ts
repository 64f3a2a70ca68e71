/** Whether letters that are typed there are text. */
export const isWrittenIn = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));

/**
 * Whether somebody writes on while a button still has the focus. The space bar presses buttons, and fields have letters of
 * their own.
 */
export const isStrayLetter = ({ key, target, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  [...key].length === 1 &&
  !(ctrlKey || metaKey || altKey || isWrittenIn(target)) &&
  (key !== " " || target === document.body);
