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

/** What fits into `max`, with a last line where that is not all: nobody should take it for the whole, and act on it. */
export function quoteBeginning(text: string, max: number): string {
  const [beginning = "", ...rest] = splitText(text, max);
  return rest.length === 0
    ? beginning
    : `${beginning.trimEnd()}…\n\nOnly the beginning stands here. The whole text opens from this notice.`;
}
