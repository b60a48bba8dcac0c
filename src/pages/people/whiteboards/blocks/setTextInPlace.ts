/** Replaces the text of an element in which somebody may be writing. */
import { movePlace } from "#common/people/edits.ts";

function placeIn(element: Element, node: Node, offset: number): number {
  const range = document.createRange();
  range.setStart(element, 0);
  range.setEnd(node, offset);
  return range.toString().length;
}

/**
 * The caret and the selection stay at the words where they were. An empty last line needs a second line break, or the
 * caret falls back into the line above.
 */
export function setTextInPlace(element: HTMLElement, value: string): void {
  const text = value.endsWith("\n") ? `${value}\n` : value;
  const selection = getSelection();
  const [anchor, focus] = [selection?.anchorNode, selection?.focusNode];
  const isInside = element === document.activeElement && element.contains(anchor ?? null);
  if (!selection || !anchor || !focus || !isInside) {
    element.textContent = text;
    return;
  }
  const before = element.textContent ?? "";
  const [from, to] = [
    placeIn(element, anchor, selection.anchorOffset),
    placeIn(element, focus, selection.focusOffset),
  ].map((place) => movePlace(place, before, text));
  element.textContent = text;
  const words = element.firstChild ?? element;
  selection.setBaseAndExtent(words, from ?? 0, words, to ?? 0);
}
