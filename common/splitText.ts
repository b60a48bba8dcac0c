/** A text in parts that are no longer than `max`. Cuts at a line's end where there is one, and never amid an emoji. */
export function splitText(text: string, max: number): string[] {
  const parts: string[] = [];
  let rest = text.toWellFormed().trim();
  while (rest.length > max) {
    const end = rest.lastIndexOf("\n", max);
    const part = rest.slice(0, end > max / 2 ? end : max).replace(/[\uD800-\uDBFF]$/, "");
    parts.push(part);
    rest = rest.slice(part.length).trimStart();
  }
  return rest ? [...parts, rest] : parts;
}
