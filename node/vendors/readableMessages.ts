/**
 * How much of a conversation a model can read. Its vendor would refuse the question with more than that, and with it
 * every later one of the conversation.
 */
import { sumBy } from "#common/figures.ts";
import { PICTURE_TOKENS } from "#common/usage.ts";
import { contextWindowOf, estimateLength, estimateTokens, type ReachedModel } from "./catalogue.ts";
import type { MediaFile, Message } from "./messages.ts";

/** What an answer is reckoned at. */
export const OUTPUT_TOKENS = 1_024;

/** What nearly all chat models read. It holds for one that nobody has described yet. */
const USUAL_WINDOW = 128_000;

/** Tokens are estimated for English text. Code and many languages have more of them. */
const SURELY_READ = 0.75;

/** What a model can read beside its own answer, as far as an estimate can tell. */
export const readableTokens = (contextWindow: number, maxTokens = OUTPUT_TOKENS): number =>
  SURELY_READ * (contextWindow - Math.min(maxTokens, contextWindow / 2));

/** Where the signs of Chinese, Japanese and Korean begin, most of which are a token of their own. */
const FIRST_WIDE = 0x2e80;

/** Close enough for what a limit is held to. */
export function countTokens(text: string): number {
  let wide = 0;
  for (let at = 0; at < text.length; at++) if (text.charCodeAt(at) >= FIRST_WIDE) wide++;
  return wide + estimateTokens(text.length - wide);
}

export const countMessageTokens = (messages: readonly Message[]): number =>
  messages.reduce((sum, { content }) => sum + countTokens(content), 0);

/** A scan, or a program's file, has no text that could be counted. */
export const countFileTokens = (files: readonly Pick<MediaFile, "text">[] = []): number =>
  sumBy(files, ({ text = "" }) => PICTURE_TOKENS + countTokens(text));

/** How long a text is that costs as much as the files, for what is reckoned in characters. */
export const lengthOfFiles = (files?: readonly Pick<MediaFile, "text">[]): number =>
  estimateLength(countFileTokens(files));

export interface MessageLimits {
  readonly maxMessages: number;
  readonly maxMessageTokens: number;
}

/** The newest messages that fit. Older ones are dropped, never summarised; `kept` of them always stay. */
export function fitMessages(
  messages: readonly Message[],
  { maxMessages, maxMessageTokens }: MessageLimits,
  kept = 0,
): readonly Message[] {
  let start = Math.max(messages.length - maxMessages, 0);
  let tokens = countMessageTokens(messages.slice(start));
  for (; tokens > maxMessageTokens && start < messages.length - kept; start++)
    tokens -= countMessageTokens(messages.slice(start, start + 1));
  // No vendor takes an answer whose question stays out.
  if (start > 0 && messages[start]?.role === "assistant") start++;
  return messages.slice(start);
}

/** Tells the model, which would take the rest for the whole. */
const MIDDLE_LEFT_OUT = "\n\n[The middle of this text is left out here, as there is no room for it.]\n\n";
/** With less, parts of two messages are no help. */
const LEAST_ROOM = 400;

export const isShortened = ({ content }: Message): boolean => content.includes(MIDDLE_LEFT_OUT);

export const countWhole = (messages: readonly Message[]): number =>
  messages.filter((message) => !isShortened(message)).length;

/** What is to be done with a text stands before or behind it, and an answer goes on from its end. */
function leaveOutMiddle(message: Message, maxTokens: number): Message {
  const { content } = message;
  const tokens = countTokens(content);
  if (tokens <= maxTokens) return message;
  const part = Math.floor((content.length * (maxTokens - countTokens(MIDDLE_LEFT_OUT))) / tokens / 2);
  const [start, end] = [content.slice(0, part), content.slice(-part)];
  return { ...message, content: (start + MIDDLE_LEFT_OUT + end).toWellFormed() };
}

/**
 * The newest messages that fit. Where the last question and its answer are too long by themselves, parts of both: "Make it
 * shorter" and "Go on" are about them.
 */
export function fitLatest(messages: readonly Message[], limits: MessageLimits): readonly Message[] {
  const fitting = fitMessages(messages, limits);
  const [question, answer] = messages.slice(-2);
  const room = limits.maxMessageTokens;
  if (fitting.length > 0 || room < LEAST_ROOM || question?.role !== "user" || answer?.role !== "assistant")
    return fitting;
  const leftBy = ({ content }: Message) => Math.max(room / 2, room - countTokens(content));
  return [leaveOutMiddle(question, leftBy(answer)), leaveOutMiddle(answer, leftBy(question))];
}

/** As in "Limit 8000, Requested 8299" and "Current length is 8299 while limit is 8192". */
const NAMED_SIZES = /(?<=\b(?:limit|requested|length)(?: is)? )\d+/gi;

/**
 * The question with fewer of the messages before it, for a vendor that has refused it as too long. A key may ask less at once
 * than its model can read, and only the refusal tells how much. Undefined where nothing stands before the question.
 */
export function dropRefused(
  messages: readonly Message[],
  { system = "", refusal }: { system?: string | undefined; refusal: string },
): readonly Message[] | undefined {
  if (messages.length < 2) return undefined;
  const sizes = refusal.match(NAMED_SIZES)?.map(Number) ?? [];
  const share = sizes.length === 2 ? Math.min(...sizes) / Math.max(...sizes) : 0.5;
  const taken = countTokens(system);
  const maxMessageTokens = SURELY_READ * share * (taken + countMessageTokens(messages)) - taken;
  const fitting = fitMessages(messages, { maxMessages: messages.length - 1, maxMessageTokens }, 1);
  if (fitting.length > 1) return fitting;
  const earlier = messages.slice(0, -1);
  const room = maxMessageTokens - countMessageTokens(fitting);
  return [...fitLatest(earlier, { maxMessages: earlier.length, maxMessageTokens: room }), ...fitting];
}

/** The newest messages that the model can read beside these texts, which go along in any case. */
export function keepReadable(
  model: ReachedModel,
  messages: readonly Message[],
  { texts, maxTokens }: { texts: readonly string[]; maxTokens?: number | undefined },
): readonly Message[] {
  const contextWindow = contextWindowOf(model) ?? USUAL_WINDOW;
  const taken = texts.reduce((sum, text) => sum + countTokens(text), 0);
  const maxMessageTokens = readableTokens(contextWindow, maxTokens) - taken;
  return fitLatest(messages, { maxMessages: messages.length, maxMessageTokens });
}
