/** The forms in which programs ask. */
import type { WireDialect } from "#common/api/contract.ts";
import { Refusal } from "../../errors.ts";
import type { KeyedCandidate } from "../../services/assistant/models.ts";
import { anthropic } from "./dialects/anthropic.ts";
import type { ClientSide, Json, PassedDialect, Question } from "./dialects/dialect.ts";
import { google } from "./dialects/google.ts";
import { openai } from "./dialects/openai.ts";
import { responses } from "./dialects/responses.ts";
import { type Form, speaks, takesTools } from "./vendorRequest.ts";

interface FormParts {
  /** For errors. */
  readonly name: WireDialect;
  readonly passed: PassedDialect;
  /** Missing for a form that only passes through. */
  readonly client?: ClientSide;
}

export const FORMS: Record<Form, FormParts> = {
  chat: { name: "openai", passed: openai, client: openai },
  messages: { name: "anthropic", passed: anthropic, client: anthropic },
  generate: { name: "google", passed: google, client: google },
  responses: { name: "openai", passed: responses },
};

/** Gives the check whether a model's vendor takes the request, as it came or written anew. */
export function findServing(form: Form, body: Json): (candidate: KeyedCandidate) => boolean {
  let asked: Question | null | undefined;
  function readOnce(): Question | null {
    try {
      return FORMS[form].client?.readQuestion(body) ?? null;
    } catch (failure) {
      if (failure instanceof Refusal) return null;
      throw failure;
    }
  }
  return (candidate) => {
    if (speaks(candidate, form, body)) return true;
    if (asked === undefined) asked = readOnce();
    return asked !== null && takesTools(candidate, asked);
  };
}
