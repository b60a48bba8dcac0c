/**
 * Values as text that keeps what a structured copy keeps and plain JSON loses: undefined, not-a-number,
 * infinities, minus zero, big integers, dates, bytes, maps and sets. Both ends of the channel use it.
 */

export interface Wire {
  /** Throws a TypeError for what cannot be copied: functions, symbols, circles. */
  pack(value: unknown): string;
  /**
   * Bytes come back as a `Uint8Array` whatever view went in, and an object that occurred twice
   * comes back as two copies.
   */
  unpack(text: string): unknown;
}

export function createWire(): Wire {
  // A page may replace them later.
  const { parse, stringify } = JSON;
  type Fields = Record<string, unknown>;
  // Plain assignment to `__proto__` would change the prototype and lose the field.
  const set = (target: Fields, key: string, value: unknown) => {
    if (key === "__proto__")
      Object.defineProperty(target, key, { value, enumerable: true, writable: true, configurable: true });
    else target[key] = value;
  };
  // A view may cover only part of its buffer, so its offset and length must come along.
  const bytesOf = (value: ArrayBuffer | ArrayBufferView) =>
    value instanceof ArrayBuffer
      ? new Uint8Array(value)
      : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  const binary = (bytes: Uint8Array) => {
    let text = "";
    // Spreading all bytes at once could exceed the engine's limit on arguments: 70,000 bytes go in
    // three slices.
    for (let at = 0; at < bytes.length; at += 32_768)
      text += String.fromCharCode(...bytes.subarray(at, at + 32_768));
    return btoa(text);
  };

  // `above` holds only the objects on the way down to this value, so meeting one again means a
  // circle.
  const encode = (value: unknown, above: Set<unknown>): unknown => {
    if (typeof value === "string" || typeof value === "boolean" || value === null) return value;
    if (typeof value === "number") {
      if (Number.isFinite(value) && !Object.is(value, -0)) return value;
      // JSON would write null for the first three and 0 for minus zero. `String(-0)` is "0" too,
      // hence the literal.
      return { $: "n", v: Object.is(value, -0) ? "-0" : String(value) };
    }
    if (value === undefined) return { $: "u" };
    if (typeof value === "bigint") return { $: "b", v: String(value) };
    if (typeof value !== "object") throw new TypeError(`A ${typeof value} cannot be copied.`);
    if (above.has(value)) throw new TypeError("A circle cannot be copied.");
    above.add(value);
    const copy = encodeObject(value, above);
    // Without this, an object that merely occurs twice would count as a circle.
    above.delete(value);
    return copy;
  };
  const encodeObject = (value: object, above: Set<unknown>): unknown => {
    // `Array.from` visits holes too and so turns them into undefined; `map` would leave them, and
    // JSON would write null.
    if (Array.isArray(value)) return Array.from(value, (item) => encode(item, above));
    // An invalid date has the time NaN, which needs a mark of its own.
    if (value instanceof Date) return { $: "d", v: encode(value.getTime(), above) };
    if (value instanceof Map) return { $: "m", v: encode([...value], above) };
    if (value instanceof Set) return { $: "s", v: encode([...value], above) };
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value))
      return { $: "y", v: binary(bytesOf(value)) };
    const copy: Fields = {};
    for (const key of Object.keys(value)) set(copy, key, encode((value as Fields)[key], above));
    // An own `$` would be read as a mark, so such an object travels as entries: `{ $: "n" }`
    // becomes `{ $: "o", v: [["$", "n"]] }`.
    return Object.hasOwn(copy, "$") ? { $: "o", v: Object.entries(copy) } : copy;
  };

  const decode = (value: unknown): unknown => {
    if (value === null || typeof value !== "object") return value;
    if (Array.isArray(value)) return value.map(decode);
    const { $: kind, v } = value as { $?: string; v?: unknown };
    if (kind === undefined || !Object.hasOwn(value, "$")) {
      const copy: Fields = {};
      for (const key of Object.keys(value)) set(copy, key, decode((value as Fields)[key]));
      return copy;
    }
    if (kind === "n") return Number(v);
    if (kind === "b") return BigInt(v as string);
    if (kind === "d") return new Date(decode(v) as number);
    if (kind === "m") return new Map(decode(v) as [unknown, unknown][]);
    if (kind === "s") return new Set(decode(v) as unknown[]);
    if (kind === "y") return Uint8Array.from(atob(v as string), (letter) => letter.charCodeAt(0));
    if (kind === "o") {
      const copy: Fields = {};
      // The keys are plain text; only the items were encoded.
      for (const [key, item] of v as [string, unknown][]) set(copy, key, decode(item));
      return copy;
    }
    // The mark "u" ends here, as does any unknown kind.
    return undefined;
  };

  return {
    pack: (value) => stringify(encode(value, new Set())),
    unpack: (text) => decode(parse(text)),
  };
}
