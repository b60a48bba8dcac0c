/** What the decrypted entries of a vault hold: conversation bundles and changes to named facts. */
import { Ajv2020, type ValidateFunction } from "ajv/dist/2020.js";
import addFormats from "ajv-formats";
import schema from "./tesk-conversation.schema.json" with { type: "json" };
import type { FactDelta, ResolvedFacts } from "./types.ts";

const LINK_MAX = schema.$defs.content_block.properties.url.maxLength;

/** Compiled for the first bundle: it takes as long as the rest of the application's start. */
function compile(): ValidateFunction {
  const ajv = new Ajv2020({ allErrors: true, strict: false });
  addFormats.default(ajv);
  // The library's pattern overflows the stack on links of many megabytes; the length bound refuses those.
  const isUri = ajv.formats.uri;
  if (typeof isUri === "function") {
    ajv.addFormat("uri", (text) => text.length > LINK_MAX || isUri(text) === true);
  }
  return ajv.compile(schema);
}
let conforms: ValidateFunction | undefined;

/** Fails with every fault of the bundle, each behind its place in it. */
export function validateBundle(bundle: unknown): void {
  conforms ??= compile();
  if (conforms(bundle)) return;
  const faults = (conforms.errors ?? []).map(
    ({ instancePath, message }) => `${instancePath || "(root)"} ${message}`,
  );
  throw new Error(`Invalid Tesk bundle: ${faults.join("; ")}`);
}

const isNewer = (delta: FactDelta, than: FactDelta) =>
  delta.updatedAt === than.updatedAt ? delta.deviceId > than.deviceId : delta.updatedAt > than.updatedAt;

/** The present facts, each from the newest change to it; deleted ones are absent. */
export function resolveFacts(deltas: readonly FactDelta[]): ResolvedFacts {
  const winners = new Map<string, FactDelta>();
  for (const delta of deltas) {
    const winner = winners.get(delta.key);
    if (winner === undefined || isNewer(delta, winner)) winners.set(delta.key, delta);
  }
  const facts: ResolvedFacts = Object.create(null);
  for (const [key, { value, updatedAt, deviceId, tombstone }] of winners) {
    if (!tombstone) facts[key] = { value, updatedAt, deviceId };
  }
  return facts;
}
