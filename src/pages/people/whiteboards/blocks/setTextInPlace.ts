/** Replaces the text of an element in which somebody may be writing. */
import { moveCaret, moveEnd, type Words } from "#common/people/letters.ts";

function placeIn(element: Element, node: Node, offset: number): number {
  const range = document.createRange();
  range.setStart(element, 0);
  range.setEnd(node, offset);
  return range.toString().length;
}

/** In a text where nothing is selected. */
export function findCaret(element: Element): number | undefined {
  const { focusNode, focusOffset = 0, isCollapsed } = getSelection() ?? {};
  return isCollapsed && focusNode && element.contains(focusNode)
    ? placeIn(element, focusNode, focusOffset)
    : undefined;
}

/**
 * The caret and the selection stay at the words where they were. An empty last line needs a second line break, or the
 * caret falls back into the line above.
 */
export function setTextInPlace(element: HTMLElement, before: Words, next: Words): void {
  const text = next.text.endsWith("\n") ? `${next.text}\n` : next.text;
  const selection = getSelection();
  const [anchor, focus] = [selection?.anchorNode, selection?.focusNode];
  const isInside = element === document.activeElement && element.contains(anchor ?? null);
  if (!selection || !anchor || !focus || !isInside) {
    element.textContent = text;
    return;
  }
  const move = selection.isCollapsed ? moveCaret : moveEnd;
  const [from, to] = [
    placeIn(element, anchor, selection.anchorOffset),
    placeIn(element, focus, selection.focusOffset),
  ].map((place) => move(place, before, next));
  element.textContent = text;
  const words = element.firstChild ?? element;
  selection.setBaseAndExtent(words, from ?? 0, words, to ?? 0);
}
