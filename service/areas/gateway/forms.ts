/** The forms in which programs ask. */
import type { WireDialect } from "#common/api/contract.ts";
import { anthropic } from "./dialects/anthropic.ts";
import type { ClientSide, PassedDialect } from "./dialects/dialect.ts";
import { google } from "./dialects/google.ts";
import { openai } from "./dialects/openai.ts";
import { responses } from "./dialects/responses.ts";
import type { Form } from "./vendorRequest.ts";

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
