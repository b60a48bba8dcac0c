import { sha256Hex } from "../sha256Hex.ts";

/** A tag sets quoted material apart from the instructions around it. One that the material could close gets another name. */
export function wrapInTag(tag: string, text: string): string {
  const isTaken = new RegExp(`</${tag}\\b`, "i").test(text);
  const name = isTaken ? `${tag}-${sha256Hex(text).slice(0, 8)}` : tag;
  return `<${name}>\n${text}\n</${name}>`;
}
