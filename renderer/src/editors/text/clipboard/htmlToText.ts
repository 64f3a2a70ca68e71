/** Elements that do something, or whose text nobody reads. */
const NO_TEXT = "script, style, template, title, noscript, iframe, object, embed";

/**
 * A part of a page as the text that one reads there, line by line, for a clipboard that has nothing else. Without any
 * attributes, nothing in it is loaded or run.
 */
export function htmlToText(html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const element of body.querySelectorAll(NO_TEXT)) element.remove();
  for (const element of body.querySelectorAll("*"))
    for (const name of element.getAttributeNames()) element.removeAttribute(name);
  const sheet = document.createElement("div");
  sheet.style.cssText = "position: fixed; opacity: 0; pointer-events: none; white-space: normal";
  sheet.append(...body.childNodes);
  document.body.append(sheet);
  // biome-ignore lint/performance/useDomNodeTextContent: the browser finds the lines of what it lays out, and of nothing else
  const text = sheet.innerText;
  sheet.remove();
  return text;
}
