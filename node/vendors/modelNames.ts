/**
 * What a model's name tells: its kind, and how new it is. Most models of next year are newer than this application, so
 * whatever is known of a model by its full name alone is soon known of none.
 */

/** Vendors' lists hold models for other work than chats too, mostly without saying so. */
const FOR_OTHER_WORK = new RegExp(
  [
    "embed|rerank|moderation|guard|classif|ocr|aqa|deep-research|robotics|computer-use",
    "tts|speech|audio|voice|whisper|transcri|diari|voxtral|orpheus|realtime|\\blive\\b|lyria|music",
    "image|imagen|imagine|banana|dall-e|flux|diffusion|veo|video|sora",
    // They only go on with a text.
    "babbage|davinci|turbo-instruct",
  ].join("|"),
  "i",
);

export const isForChats = (modelId: string): boolean => !FOR_OTHER_WORK.test(modelId);

/** Says how far a model is, not what it is. */
const STAGE = /^(?:latest|preview|experimental|exp|beta)$/;

/** "claude" and "sonnet" of "claude-sonnet-5-5-20260901". */
export const readKind = (modelId: string): readonly string[] =>
  (modelId.toLowerCase().match(/[a-z]{3,}/g) ?? []).filter((word) => !STAGE.test(word));

/** How many words only one of the names has. Models of one kind differ in none. */
export function countStrangeWords(one: string, other: string): number {
  const [ours, theirs] = [new Set(readKind(one)), new Set(readKind(other))];
  const onlyTheirs = [...theirs].filter((word) => !ours.delete(word));
  return ours.size + onlyTheirs.length;
}

/** Not the size in "20b", nor a date. */
const VERSION = /(?<!\d)(\d{1,2})(?![\db]|-\d{4})(?:[-.p](\d{1,2})(?![\db]))?/i;

/** A figure that grows with the version: of "gpt-5.4-mini" it is 5.04. Without a version 0. */
export function readVersion(modelId: string): number {
  const [, major = 0, minor = 0] = VERSION.exec(modelId) ?? [];
  return Number(major) + Number(minor) / 100;
}

/** "120" of "gpt-oss-120b": its billions of parameters, where the name tells them. Otherwise 0. */
export const readSize = (modelId: string): number => Number(/(?<![\d.])(\d+)b\b/i.exec(modelId)?.[1] ?? 0);
