/**
 * Lists a pattern's matches as `matchAll` does, but with the pattern itself. `matchAll` makes a new one each time, and the
 * engine forgets what it has compiled for that after two collections of memory: with some 120 patterns, the next question
 * then stood still for a tenth of a second, and a service with it.
 */
export function* listMatches(text: string, pattern: RegExp): Generator<RegExpExecArray> {
  if (!pattern.global) throw new TypeError("The pattern must be global.");
  for (let next = 0; ; ) {
    pattern.lastIndex = next;
    const match = pattern.exec(text);
    // Whoever uses the pattern between two matches, or after them, finds it at its start.
    pattern.lastIndex = 0;
    if (!match) return;
    next = match.index + match[0].length;
    if (match[0] === "") next += pattern.unicode && (text.codePointAt(next) ?? 0) > 0xffff ? 2 : 1;
    yield match;
  }
}
