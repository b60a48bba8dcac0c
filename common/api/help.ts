/** "Ask Corvane": questions about the product and about one's own use, and bug reports. */
import { z } from "zod";
import { type Contract, reply } from "./contract.ts";
import { jsonObject, requiredText } from "./schemas.ts";

export interface DocsCitation {
  slug: string;
  title: string;
  url: string;
}

/**
 * A seventh entry or a longer text fails validation; nothing is cut, so the sender has to shorten
 * the conversation first. Questions and bug reports share this limit.
 */
const messages = z
  .array(z.object({ role: z.enum(["user", "assistant"]), content: z.string().max(20_000) }))
  .max(6);

const question = z.object({
  question: requiredText(2_000),
  history: messages.default([]),
  route_hint: z.string().max(2_000).optional(),
});

/**
 * `include_context` and `context` are checked independently: a report may set the flag and carry
 * no messages, or the reverse.
 */
const bugReport = z.object({
  /** A report that is sent again under the same id is stored once. */
  client_id: requiredText(100),
  happened: requiredText(10_000),
  expected: z.string().max(5_000).default(""),
  severity: z.enum(["blocks_me", "annoying", "cosmetic"]).default("annoying"),
  include_context: z.boolean().default(false),
  context: z.object({ messages }).optional(),
  diagnostics: jsonObject.default({}),
});

/**
 * The output type, after defaults are filled in: `history` is an array here even when the sender
 * left it out.
 */
export type AskedQuestion = z.output<typeof question>;
export type BugReport = z.output<typeof bugReport>;

/**
 * In plain ASCII, six messages of 20,000 characters take about 120,000 of these 262,144 bytes,
 * before JSON escaping; letters of several bytes use it up sooner.
 */
const maxBodyBytes = 256 * 1_024;

export const helpApi = {
  "POST /v1/public/docs-chat": {
    access: "public",
    body: question.extend({ session_id: z.string().max(100).nullish() }),
    maxBodyBytes,
    reply: reply<{ answer: string; citations: DocsCitation[]; model: string; session_id: string }>(),
  },
  "POST /v1/private/data-chat": {
    access: "account",
    body: question,
    maxBodyBytes,
    reply: reply<{ answer: string; references: { url: string }[]; model: string }>(),
  },
  "POST /v1/feedback/bug": {
    access: "account",
    body: bugReport,
    maxBodyBytes,
    reply: reply<{ tracked: boolean }>(),
  },
} satisfies Contract;
