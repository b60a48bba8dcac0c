/** Where the pointer is inside an element, in the element's own pixels, whatever the chosen text size. */
export function offsetIn(
  element: HTMLElement,
  pointer: { clientX: number; clientY: number },
): { x: number; y: number } | undefined {
  const { left, top, width, height } = element.getBoundingClientRect();
  if (!width || !height) return undefined;
  return {
    x: ((pointer.clientX - left) * element.offsetWidth) / width,
    y: ((pointer.clientY - top) * element.offsetHeight) / height,
  };
}
