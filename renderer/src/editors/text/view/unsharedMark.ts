/*
 * Adds, rewords or removes the mark in an attachment's element as its reason comes, changes or
 * goes, finding it again by its data attribute.
 */
import styles from "./unsharedMark.module.css";

/** A cloud, crossed out. */
const ICON =
  "m2 2 20 20M5.8 5.8A7 7 0 0 0 9 19h8.5q.7 0 1.3-.2M21.5 16.5A4.5 4.5 0 0 0 17.5 10h-1.8A7 7 0 0 0 10 5.1";
const SVG = "http://www.w3.org/2000/svg";

export const UNSHARED_TEXT = "only on this computer";

/** Marks an attachment that the other devices can't get; the reason appears under the pointer. */
export function updateUnsharedMark(atom: HTMLElement, isImage: boolean, reason: string | undefined): void {
  let mark = atom.querySelector<HTMLElement>("[data-unshared]");
  // Only undefined removes the mark; an empty reason still shows it.
  if (reason === undefined) {
    mark?.remove();
    return;
  }
  if (!mark) {
    mark = document.createElement("span");
    mark.className = styles.mark!;
    mark.dataset.unshared = "";
    mark.toggleAttribute("data-over-picture", isImage);
    // Made without the SVG namespace, the icon would draw nothing.
    const icon = document.createElementNS(SVG, "svg");
    icon.setAttribute("viewBox", "0 0 24 24");
    const path = document.createElementNS(SVG, "path");
    path.setAttribute("d", ICON);
    icon.append(path);
    mark.append(icon);
    atom.append(mark);
  }
  // Runs for an existing mark too, so a changed reason replaces the old.
  mark.title = `Other devices can’t get this. ${reason}`;
}
