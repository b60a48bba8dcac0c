import { sha256Hex } from "../sha256Hex.ts";

/** Letters alone: behind the name of a key, digits among them would pass for its value, and the tag's end would be hidden. */
const nameAfter = (text: string): string =>
  sha256Hex(text)
    .slice(0, 8)
    .replace(/\d/g, (digit) => "ghijklmnop".charAt(Number(digit)));

/** A tag sets quoted material apart from the instructions around it. One that the material could close gets another name. */
export function wrapInTag(tag: string, text: string): string {
  const isTaken = new RegExp(`</${tag}\\b`, "i").test(text);
  const name = isTaken ? `${tag}-${nameAfter(text)}` : tag;
  return `<${name}>\n${text}\n</${name}>`;
}
