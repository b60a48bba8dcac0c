/** Every vendor's format by its name. */
import type { VendorProtocol } from "../vendors.ts";
import { anthropic } from "./anthropic.ts";
import { azure } from "./azure.ts";
import { cohere } from "./cohere.ts";
import type { Format } from "./format.ts";
import { google } from "./google.ts";
import { ollama } from "./ollama.ts";
import { openai } from "./openai.ts";
import { responses } from "./responses.ts";

/**
 * Looks up the format that writes questions and reads answers for a protocol. The Record type
 * makes a VendorProtocol without an entry here fail to compile.
 */
export const FORMATS: Record<VendorProtocol, Format> = {
  openai,
  azure,
  anthropic,
  google,
  cohere,
  ollama,
  responses,
};
