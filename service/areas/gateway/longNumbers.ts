/**
 * Whole numbers that JavaScript can't hold. Players, chats and posts have such ids, and a tool that is called with a rounded one
 * acts on somebody else. So they are marked texts while a request or an answer is written anew.
 */
import { endOfString } from "../../services/assistant/screening/jsonText.ts";

const MARK = "\uf8f0";
/** Inside a text, the quotes have backslashes. */
const MARKED = new RegExp(String.raw`(?<!\\)(\\*)"${MARK}(-?\d+)\1"`, "g");
const STRING_OR_NUMBER = /"|-?\d[\d.eE+-]*/g;

/** The same JSON, fit to be parsed. */
export function markLongNumbers(json: string): string {
  if (!/\d{16}/.test(json)) return json;
  let marked = "";
  let done = 0;
  STRING_OR_NUMBER.lastIndex = 0;
  for (let found = STRING_OR_NUMBER.exec(json); found; found = STRING_OR_NUMBER.exec(json)) {
    const { 0: value, index } = found;
    if (value === '"') STRING_OR_NUMBER.lastIndex = endOfString(json, index);
    else if (/^-?\d{16,}$/.test(value) && !Number.isSafeInteger(Number(value))) {
      marked += `${json.slice(done, index)}"${MARK}${value}"`;
      done = index + value.length;
    }
  }
  return marked + json.slice(done);
}

/** Whether a parsed text stands for such a number. By itself it would be no text once it is written. */
export const isMarked = (text: string): boolean => text.startsWith(MARK);

/** For JSON that was written with such values in it or in its texts. */
export const restoreLongNumbers = (json: string): string =>
  json.includes(MARK) ? json.replace(MARKED, "$2") : json;
