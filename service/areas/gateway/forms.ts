/** The forms in which programs ask, and those in which vendors are asked. */
import type { WireDialect } from "#common/api/contract.ts";
import type { VendorProtocol } from "#node/vendors/vendors.ts";
import { anthropic } from "./dialects/anthropic.ts";
import { cohere } from "./dialects/cohere.ts";
import type { ClientSide, PassedDialect, VendorSide } from "./dialects/dialect.ts";
import { google } from "./dialects/google.ts";
import { ollama } from "./dialects/ollama.ts";
import { openai } from "./dialects/openai.ts";
import { perplexity } from "./dialects/perplexity.ts";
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

export const VENDOR_SIDES: Record<VendorProtocol, VendorSide> = {
  openai,
  azure: openai,
  anthropic,
  google,
  cohere,
  ollama,
  responses: perplexity,
};
