/** The addresses at which programs that were written for a model vendor find the service in its place. */
import { type Contract, rawReply } from "./contract.ts";

/** The account's project in which the question is asked: whose keys answer it, and whose budget pays. */
export const PROJECT_HEADER = "X-Corvane-Project";
/** "yes" from the window: its user has agreed that the answer may go over the limit for one message. */
export const COST_CONFIRMED_HEADER = "X-Corvane-Cost-Confirmed";
/** Names the vendor and the model of an answer, as in "mistral:mistral-small-latest". */
export const ANSWERING_MODEL_HEADER = "X-Corvane-Model";

/** The pictures and files of a whole conversation come with each question. */
const maxBodyBytes = 32 * 1_024 * 1_024;

const endpoint = <Dialect extends "openai" | "anthropic" | "google">(dialect: Dialect) =>
  ({ access: "account", dialect, maxBodyBytes, reply: rawReply }) as const;

export const gatewayApi = {
  "POST /v1/chat/completions": endpoint("openai"),
  "POST /v1/responses": endpoint("openai"),
  "POST /v1/embeddings": endpoint("openai"),
  "POST /v1/messages": endpoint("anthropic"),
  "POST /v1/messages/count_tokens": endpoint("anthropic"),
  /** Some programs look up their model before they ask it. */
  "GET /v1/models/:name...": endpoint("openai"),
  "GET /v1beta/models": endpoint("google"),
  "GET /v1beta/models/:name...": endpoint("google"),
  /** A model's name and what it shall do, as in "gemini-3:generateContent". */
  "POST /v1beta/models/:call...": endpoint("google"),
} satisfies Contract;
