/** The library of reusable prompts, personas, policies and the like, and its marketplace. */
import { ARTIFACT_KINDS, ARTIFACT_WEB_USES } from "#common/vocabulary.ts";
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { artifactFields, artifactKind, artifactMutation, artifactSummary } from "./shapes.ts";

/**
 * Describes the library's calls as data: each method has a summary, a schema for its parameters
 * and one for its result, and nothing here carries a call out. The schemas are shared, so one slug
 * and version pair picks the artifact for get, remove, revoke and install, while create and update
 * take the same mutation. The filter for list and browseMarketplace puts "all" before the real
 * kinds; install answers with a real kind. Create, update, remove and revoke report synced apart
 * from the outcome itself.
 */
const artifactQueryKind = literal("all", ...ARTIFACT_KINDS);
/**
 * Both parts are required, so a slug alone never picks a version. The result of install repeats
 * these two limits by hand and has to change along with them.
 */
const artifactIdentity = object({ slug: text(1, 120), version: text(1, 32) });
/**
 * The shared fields are spread first, so a key below would replace one of the same name from
 * artifactFields.
 */
const marketplaceItem = object({
  ...artifactFields,
  source: text(1, 40),
  verified: boolean(),
  installable: boolean(),
  /** From 0 to 5. */
  rating: number(),
  installs: number(),
});

/**
 * In get, content may be empty, but instructions has at least one character when present: a
 * document with nothing to tell leaves the field out.
 */
export const artifacts = {
  summary: "The library of reusable prompts, personas, policies and the like, and its marketplace.",
  methods: {
    list: {
      summary: "The user's artifacts and the built-in ones.",
      params: object({ kind: artifactQueryKind, query: text(0, 200), limit: number() }),
      result: object({
        artifacts: array(artifactSummary, { maxLength: 200 }),
        total: number(),
        /** Absent without an account; "copy" while its service is out of reach or "Local only" is on. */
        account: optional(literal("current", "copy")),
      }),
    },
    get: {
      summary: "One artifact version with its content.",
      params: artifactIdentity,
      result: object({
        artifact: artifactSummary,
        content: text(0, 100_000),
        /** What a document tells a model, without its YAML. */
        instructions: optional(text(1, 100_000)),
        webUse: optional(literal(...ARTIFACT_WEB_USES)),
        revision: optional(text(1, 100)),
      }),
    },
    create: {
      summary: "Creates an artifact version.",
      params: artifactMutation,
      result: object({ artifact: artifactSummary, synced: boolean() }),
    },
    update: {
      summary: "Replaces an artifact version that the user owns.",
      params: artifactMutation,
      result: object({ artifact: artifactSummary, synced: boolean() }),
    },
    remove: {
      summary: "Deletes an artifact version that the user owns.",
      params: artifactIdentity,
      result: object({ deleted: boolean(), synced: boolean() }),
    },
    revoke: {
      summary: "Withdraws an artifact version and keeps a record of that.",
      params: artifactIdentity,
      result: object({ revoked: boolean(), synced: boolean() }),
    },
    browseMarketplace: {
      summary: "One page of published artifacts, counted from 1.",
      params: object({ kind: artifactQueryKind, query: text(0, 200), page: number() }),
      result: object({ items: array(marketplaceItem, { maxLength: 100 }), page: number() }),
    },
    install: {
      summary: "Copies a published artifact into the user's library.",
      params: artifactIdentity,
      result: object({ installed: boolean(), slug: text(1, 120), version: text(1, 32), kind: artifactKind }),
    },
  },
};
