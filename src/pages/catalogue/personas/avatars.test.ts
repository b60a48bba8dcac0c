/*
 * Parses the drawing of each design as XML and pins the exact number format and the fallback for
 * ids without a design.
 */
import { expect, test } from "vitest";
import { PERSONA_AVATARS, renderAvatarSvg } from "./avatars.ts";

test("every design is well-formed SVG with unrounded numbers, and an unknown id draws the default", () => {
  for (const { id } of PERSONA_AVATARS) {
    const drawing = new DOMParser().parseFromString(renderAvatarSvg(id), "image/svg+xml").documentElement;
    // The two children are the background disc and the glyph.
    expect([drawing.tagName, drawing.children.length], id).toEqual(["svg", 2]);
  }
  // 0.36 × 40 is 14.399999999999999 in floating point, so rounding would show here.
  expect(renderAvatarSvg("orb", 40)).toContain('r="14.399999999999999" fill="#f5d0fe"');
  // `constructor` would be found on a plain object; the map does not know it.
  for (const id of [null, "constructor", '"><script>'])
    expect(renderAvatarSvg(id)).toBe(renderAvatarSvg("spark"));
});
