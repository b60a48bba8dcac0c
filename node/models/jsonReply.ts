/** Models that were asked for JSON alone still like to wrap it in words. */
import { asRecord, parseJson } from "#common/normalise.ts";

export const extractJson = (reply: string): Record<string, unknown> =>
  asRecord(parseJson(reply.slice(reply.indexOf("{"), reply.lastIndexOf("}") + 1)));
