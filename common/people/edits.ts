/**
 * What was changed between two texts or lists, and how two people's changes of one come together. Letters that stayed
 * keep their neighbours, so that somebody's words stay whole while others write before, behind or right beside them.
 */

/** `from[start]` to `from[end]`, without the last, was exchanged for `to[toStart]` to `to[toEnd]`. */
export interface Edit {
  readonly start: number;
  readonly end: number;
  readonly toStart: number;
  readonly toEnd: number;
}

/** Beyond that many changed letters the whole stretch counts as rewritten. */
const MAX_DISTANCE = 400;
/** Also beyond that many steps, which texts that repeat themselves ask for, and long lists: they would hold up a service. */
const MAX_STEPS = 2_000_000;
/** For all texts of the change that is brought together now. */
let sharedSteps: { left: number } | undefined;

/** Page and service count alike, and so come to the same result. */
export function shareSteps<Result>(work: () => Result): Result {
  sharedSteps = { left: MAX_STEPS };
  try {
    return work();
  } finally {
    sharedSteps = undefined;
  }
}

export const isEqual = (one: unknown, other: unknown) =>
  one === other ||
  (typeof one === "object" && typeof other === "object" && JSON.stringify(one) === JSON.stringify(other));
const isTrailSurrogate = (unit: unknown) => typeof unit === "string" && /^[\udc00-\udfff]$/.test(unit);
const isLeadSurrogate = (unit: unknown) => typeof unit === "string" && /^[\ud800-\udbff]$/.test(unit);

/** What differs as one stretch. It never cuts a character in two. */
function findChangedSpan(from: ArrayLike<unknown>, to: ArrayLike<unknown>): Edit {
  let start = 0;
  while (start < Math.min(from.length, to.length) && from[start] === to[start]) start++;
  if (start > 0 && (isTrailSurrogate(from[start]) || isTrailSurrogate(to[start]))) start--;
  let [end, toEnd] = [from.length, to.length];
  while (end > start && toEnd > start && from[end - 1] === to[toEnd - 1]) {
    end--;
    toEnd--;
  }
  if (isTrailSurrogate(from[end]) && isTrailSurrogate(to[toEnd])) {
    end++;
    toEnd++;
  }
  return { start, end, toStart: start, toEnd };
}

/** The shortest way from one to the other (Myers), as the stretches within the span that stayed. */
function findKept(from: ArrayLike<unknown>, to: ArrayLike<unknown>, span: Edit): Edit[] {
  const [width, height] = [span.end - span.start, span.toEnd - span.toStart];
  const farthest = Math.min(MAX_DISTANCE, width + height);
  /** How far each line was followed. In the middle stands the one from the beginning. */
  const reached = new Int32Array(2 * farthest + 3);
  const middle = farthest + 1;
  const rounds: Int32Array[] = [];
  const comesFromAbove = (round: Int32Array, center: number, distance: number, line: number) =>
    line === -distance ||
    (line !== distance && (round[center + line - 1] ?? 0) < (round[center + line + 1] ?? 0));
  const steps = sharedSteps ?? { left: MAX_STEPS };
  for (let distance = 0; distance <= farthest; distance++) {
    rounds.push(reached.slice(middle - distance - 1, middle + distance + 2));
    for (let line = -distance; line <= distance; line += 2) {
      const start = comesFromAbove(reached, middle, distance, line)
        ? (reached[middle + line + 1] ?? 0)
        : (reached[middle + line - 1] ?? 0) + 1;
      let x = start;
      while (x < width && x - line < height && from[span.start + x] === to[span.toStart + x - line]) x++;
      reached[middle + line] = x;
      steps.left -= x - start + 1;
      if (steps.left < 0) return [];
      if (x < width || x - line < height) continue;

      const kept: Edit[] = [];
      let [atX, atLine] = [width, width - height];
      for (let step = distance; step >= 0; step--) {
        const [round, center] = [rounds[step] as Int32Array, step + 1];
        const isAbove = comesFromAbove(round, center, step, atLine);
        const beforeLine = isAbove ? atLine + 1 : atLine - 1;
        const beforeX = round[center + beforeLine] ?? 0;
        const startX = step === 0 ? 0 : isAbove ? beforeX : beforeX + 1;
        const [start, end] = [span.start + startX, span.start + atX];
        const shift = span.toStart - span.start - atLine;
        if (end > start) kept.push({ start, end, toStart: start + shift, toEnd: end + shift });
        [atX, atLine] = [beforeX, beforeLine];
      }
      return kept.reverse();
    }
  }
  return [];
}

/** "an an" may be "an" with " an" behind it or "an " before it. Here it is always behind. */
function moveBack(edits: readonly Edit[], from: ArrayLike<unknown>, to: ArrayLike<unknown>): Edit[] {
  const moved: Edit[] = [];
  for (const { start, end, toStart, toEnd } of edits.toReversed()) {
    const room = (moved.at(-1)?.start ?? from.length) - end;
    let by = 0;
    if (start === end) while (by < room && from[start + by] === to[toStart + by]) by++;
    if (by > 0 && isTrailSurrogate(from[start + by])) by--;
    moved.push({ start: start + by, end: end + by, toStart: toStart + by, toEnd: toEnd + by });
  }
  return moved.reverse();
}

/** A few letters that happen to be the same within a rewritten stretch hold nothing together. */
function joinNearEdits(edits: readonly Edit[]): Edit[] {
  const joined: Edit[] = [];
  const sizeOf = ({ start, end, toStart, toEnd }: Edit) => Math.max(end - start, toEnd - toStart);
  for (const edit of edits) {
    const last = joined.at(-1);
    const isRewritten = last && (last.end > last.start || edit.end > edit.start);
    if (isRewritten && edit.start - last.end < Math.min(sizeOf(last), sizeOf(edit)))
      joined[joined.length - 1] = { ...edit, start: last.start, toStart: last.toStart };
    else joined.push(edit);
  }
  return joined;
}

/** Items that read the same are the same one. */
function nameItems(lists: readonly ArrayLike<unknown>[]): ArrayLike<unknown>[] {
  const known = new Map<string, unknown>();
  const nameItem = (item: unknown) => {
    if (typeof item !== "object") return item;
    const json = JSON.stringify(item);
    const first = known.get(json) ?? item;
    known.set(json, first);
    return first;
  };
  return lists.map((list) => (typeof list === "string" ? list : Array.from(list, nameItem)));
}

/** In their order, each apart from the next. */
export function listEdits(...lists: [from: ArrayLike<unknown>, to: ArrayLike<unknown>]): Edit[] {
  const [from, to] = nameItems(lists) as typeof lists;
  const span = findChangedSpan(from, to);
  if (span.start === span.end && span.toStart === span.toEnd) return [];
  if (span.start === span.end || span.toStart === span.toEnd) return [span];
  const edits: Edit[] = [];
  let [start, toStart] = [span.start, span.toStart];
  function addUntil(end: number, toEnd: number): void {
    if (end > start || toEnd > toStart) edits.push({ start, end, toStart, toEnd });
  }
  for (const kept of findKept(from, to, span)) {
    // A character that was cut in two has changed as a whole.
    const first = isTrailSurrogate(from[kept.start]) ? 1 : 0;
    const last = isLeadSurrogate(from[kept.end - 1]) ? 1 : 0;
    if (kept.end - last <= kept.start + first) continue;
    addUntil(kept.start + first, kept.toStart + first);
    [start, toStart] = [kept.end - last, kept.toEnd - last];
  }
  addUntil(span.end, span.toEnd);
  return joinNearEdits(moveBack(edits, from, to));
}

/** Where a place in the old text lies in the new one. What was added right there comes behind it. */
export function movePlace(place: number, from: string, to: string): number {
  let shift = 0;
  for (const { start, end, toEnd } of listEdits(from, to)) {
    if (place <= start) break;
    if (place < end) return Math.min(place + shift, toEnd);
    shift = toEnd - end;
  }
  return place + shift;
}

/**
 * Both people's changes of one text or list. What they added at the same place follows in the order of the sides. What both
 * exchanged for the same comes once.
 */
export function mergeEdits<Part extends string | readonly unknown[]>(
  before: Part,
  sides: readonly [Part, Part],
): Part {
  const isText = typeof before === "string";
  const isRemoved = new Uint8Array(before.length);
  /** What comes in front of which old letter or item. */
  const added = new Map<number, Part[]>();
  const made = new Set<string>();
  for (const to of sides) {
    const own: { place: number; part: Part }[] = [];
    let next = { start: -1, place: -1 };
    for (const { start, end, toStart, toEnd } of listEdits(before, to).toReversed()) {
      isRemoved.fill(1, start, end);
      // In a text the new words stand behind those that they replace, and so behind what others wrote among these.
      const place = !isText ? start : next.start === end ? next.place : end;
      next = { start, place };
      const part = to.slice(toStart, toEnd) as Part;
      const name = JSON.stringify([start, end, part]);
      if (end === start || !made.has(name)) own.push({ place, part });
      made.add(name);
    }
    for (const { place, part } of own.toReversed()) added.set(place, [...(added.get(place) ?? []), part]);
  }
  const merged: Part[] = [];
  let start = 0;
  for (let at = 0; at <= before.length; at++) {
    const parts = added.get(at);
    if (!parts && !isRemoved[at] && at < before.length) continue;
    if (start < at) merged.push(before.slice(start, at) as Part);
    if (parts) merged.push(...parts);
    start = isRemoved[at] ? at + 1 : at;
  }
  return (isText ? merged.join("") : merged.flat()) as unknown as Part;
}
