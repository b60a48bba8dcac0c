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

export function extractJson(reply: string): Record<string, unknown> {
  const json = reply.slice(reply.indexOf("{"), reply.lastIndexOf("}") + 1);
  return asRecord(parseJson(json) ?? parseJson(escapeLines(json)));
}
