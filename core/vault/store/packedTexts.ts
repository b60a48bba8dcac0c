/** Conversations whose texts lie compressed beside the process's heap, and are unpacked each time somebody reads one. */
import { deflateRawSync, inflateRawSync } from "node:zlib";
import type { TeskConversation } from "../tesk.ts";

const packed = new WeakSet<TeskConversation>();

export function packTexts(bundle: TeskConversation): TeskConversation {
  if (packed.has(bundle)) return bundle;
  const messages = bundle.messages.map(({ content, ...message }) => {
    const text = deflateRawSync(JSON.stringify(content), { level: 1 });
    return Object.defineProperty(message, "content", {
      enumerable: true,
      get: () => JSON.parse(inflateRawSync(text).toString("utf8")),
    }) as TeskConversation["messages"][number];
  });
  const small = { ...bundle, messages };
  packed.add(small);
  return small;
}
