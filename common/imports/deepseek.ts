/** Messages in a DeepSeek export, which come as fragments of several kinds. */
import { asRecord } from "../normalise.ts";

export const hasFragments = (mapping: unknown): boolean =>
  Object.values(asRecord(mapping)).some((node) => Array.isArray(asRecord(asRecord(node).message).fragments));

/** Questions and answers; thinking and search fragments are left out. */
export function deepSeekFragments({ fragments }: Record<string, unknown>) {
  return (Array.isArray(fragments) ? fragments : []).map(asRecord).flatMap(({ type, content }) => {
    if (typeof content !== "string" || (type !== "REQUEST" && type !== "RESPONSE")) return [];
    return [{ role: type === "REQUEST" ? ("user" as const) : ("assistant" as const), content }];
  });
}
