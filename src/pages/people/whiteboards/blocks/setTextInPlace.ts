/** Replaces the text of an element in which somebody may be writing. */
import { findChangedSpan } from "#common/people/mergeFields.ts";

/** Where a place in the old text lies in the new one. */
export function movePlace(place: number, from: string, to: string): number {
  const { start, fromEnd, toEnd } = findChangedSpan(from, to);
  if (place <= start) return place;
  return place >= fromEnd ? place + toEnd - fromEnd : Math.min(place, toEnd);
}

function placeIn(element: Element, node: Node, offset: number): number {
  const range = document.createRange();
  range.setStart(element, 0);
  range.setEnd(node, offset);
  return range.toString().length;
}

/** The caret and the selection stay at the words where they were. */
export function setTextInPlace(element: HTMLElement, text: string): void {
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
