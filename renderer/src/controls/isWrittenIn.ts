/** Whether letters that are typed there are text. */
export const isWrittenIn = (target: EventTarget | null): target is HTMLElement =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea"));
