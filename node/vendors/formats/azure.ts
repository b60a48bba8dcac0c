/** OpenAI's models at Azure: the same form with another key. */
import type { Format } from "./format.ts";
import { openai } from "./openai.ts";

export const azure: Format = { ...openai, headers: (credential) => ({ "api-key": credential }) };
