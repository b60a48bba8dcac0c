/** What the window keeps of the last answer: where it came from, what went into it and what it cost. */
import type { Result } from "../lib/bridge/index.ts";

type ChatAnswer = Result<"chat.send">;

/** The answer of `chat.send` is one; screens that answer on this device build the same shape. */
export type AnswerTrace = Pick<
  ChatAnswer,
  "vendor" | "model" | "byService" | "destinations" | "mode" | "usage" | "context" | "trace"
> & {
  verification?: ChatAnswer["verification"] | null;
};

/** Every model that was asked for the answer. */
export const destinationsOf = ({ destinations, vendor, model }: AnswerTrace) =>
  destinations?.length ? destinations : [{ vendor, model }];
