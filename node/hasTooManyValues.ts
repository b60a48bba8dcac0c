/** Keeps JSON from elsewhere, which others wait for while it is parsed, to what is parsed within a moment. */

/** A JSON parser takes a thousand times as long for a megabyte of short keys as for one of text. */
const MAX_VALUES = 100_000;

const [QUOTE, BACKSLASH, COMMA, BRACE, BRACKET] = [...'"\\,{['].map((sign) => sign.charCodeAt(0));

/** Some write a blank behind each comma. */
const NUMBER = / ?\d/y;
function beginsNumber(json: string, at: number): boolean {
  NUMBER.lastIndex = at;
  return NUMBER.test(json);
}

interface Limit {
  /** How much a number in a list counts, of which some texts have many: it is read much faster than a key. At most 1. */
  readonly numberWeight?: number;
  readonly most?: number;
}

/** Whether the text holds more values than anybody sends for good reason. Counts their separators outside the strings. */
export function hasTooManyValues(json: string, { numberWeight = 1, most = MAX_VALUES }: Limit = {}): boolean {
  // Each separator is a character, so the short events of a stream cost nothing here.
  if (json.length <= most) return false;
  let count = 0;
  for (let at = 0; at < json.length && count <= most; at++) {
    const sign = json.charCodeAt(at);
    if (sign === COMMA && beginsNumber(json, at + 1)) count += numberWeight;
    else if (sign === COMMA || sign === BRACE || sign === BRACKET) count++;
    if (sign !== QUOTE) continue;
    let isEscaped: boolean;
    do {
      at = json.indexOf('"', at + 1);
      if (at < 0) return false;
      let before = at;
      while (json.charCodeAt(before - 1) === BACKSLASH) before--;
      isEscaped = (at - before) % 2 === 1;
    } while (isEscaped);
  }
  return count > most;
}
