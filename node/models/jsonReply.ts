/** Models that were asked for JSON alone still like to wrap it in words. */
import { asRecord, parseJson } from "#common/normalise.ts";

/** Models write a text's lines as they are, and a hidden key of several lines comes back so too. */
function escapeLines(json: string): string {
  let escaped = "";
  let isInText = false;
  for (let at = 0; at < json.length; at++) {
    const sign = json.charAt(at);
    if (sign === '"') isInText = !isInText;
    if (isInText && sign === "\\") escaped += sign + json.charAt(++at);
    else escaped += isInText && sign < " " ? JSON.stringify(sign).slice(1, -1) : sign;
  }
  return escaped;
}

const parse = (json: string) => asRecord(parseJson(json) ?? parseJson(escapeLines(json)));

export const extractJson = (reply: string): Record<string, unknown> =>
  parse(reply.slice(reply.indexOf("{"), reply.lastIndexOf("}") + 1));

/** Where the object that begins at `start` has ended; 0 where it does not end. */
function findEnd(text: string, start: number): number {
  let depth = 0;
  let isInText = false;
  for (let at = start; at < text.length; at++) {
    const sign = text.charAt(at);
    if (sign === '"') isInText = !isInText;
    else if (isInText) at += Number(sign === "\\");
    else if (sign === "{") depth++;
    else if (sign === "}" && --depth === 0) return at + 1;
  }
  return 0;
}

/** Whoever writes more than that in braces writes no JSON, and each try takes time. */
const MOST_TRIED = 100;

/** The first of several objects that is wanted, and where it stands. */
export function findJson(reply: string, isWanted: (found: Record<string, unknown>) => boolean) {
  let end = 0;
  for (let tried = 0; tried < MOST_TRIED; tried++) {
    const start = reply.indexOf("{", end);
    end = start < 0 ? 0 : findEnd(reply, start);
    if (end === 0) return undefined;
    const found = parse(reply.slice(start, end));
    if (isWanted(found)) return { found, start, end };
  }
  return undefined;
}
