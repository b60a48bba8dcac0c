/** An account's artifacts: one store for the artifact editor, the rules library and what the marketplace installs. */
import { z } from "zod";
import { KINDS } from "../dwp/artifactForm.ts";
import { ARTIFACT_KINDS } from "../vocabulary.ts";
import { type Contract, emptyReply, rawReply, reply } from "./contract.ts";
import { jsonObject, pageLimit, requiredText } from "./schemas.ts";

export interface Artifact {
  /** Of the record: a UUID, or a built-in's `artifact_id`. */
  readonly id: string;
  /** The id that the document gives itself, such as "@me/my-policy". */
  readonly artifact_id: string;
  readonly kind: string;
  readonly slug: string;
  readonly name: string;
  readonly version: string;
  readonly description: string;
  readonly tags: readonly string[];
  /** Of a policy, guideline, playbook or strategy: the whole parsed document. Of a plain text: its `label`. */
  readonly body: Record<string, unknown>;
  /** The document, or a plain text as it was written. */
  readonly source_yaml: string;
  /** "user", or what installed it, such as a pack's id. */
  readonly source: string;
  readonly enabled: boolean;
  readonly builtin: boolean;
  /** Nothing in this service locks an artifact yet; the lists honour the flag. */
  readonly locked: boolean;
}

export interface ListedArtifact extends Artifact {
  /** A change names the revision that it was made to. */
  readonly revision: string;
  /** What the document tells a model; empty where it tells none. */
  readonly instructions: string;
}

export interface DwpValidationResult {
  readonly ok: boolean;
  readonly kind?: string;
  readonly dwp_id?: string;
  readonly version?: string;
  readonly errors: readonly string[];
  readonly warnings?: readonly string[];
  readonly injection_findings?: readonly string[];
}

export interface DwpCostEstimate {
  readonly additional_tokens: number;
  /** Absent where the figure is approximate. */
  readonly tokenizer?: string;
  readonly per_model: Record<string, { cents_per_turn: number }>;
}

export interface ConvertedArtifact {
  readonly kind: string;
  readonly content_yaml: string;
  readonly suggested_name: string;
}

export interface Conversion {
  readonly artifacts: readonly ConvertedArtifact[];
  readonly warnings: readonly string[];
}

export const MAX_DOCUMENT_LENGTH = 500_000;

const maxBodyBytes = 4 * 1_024 * 1_024;
const documentBody = z.object({ yaml: z.string() });
const converter = { access: "account", isHeavy: true, reply: reply<Conversion>(), maxBodyBytes } as const;
const fileContent = z.object({ content: z.string().max(MAX_DOCUMENT_LENGTH) });

const description = z.string().max(4_000);
const tags = z.array(z.string().max(100)).max(100);
const sourceText = z.string().max(MAX_DOCUMENT_LENGTH);
const oneArtifact = { access: "account", reply: reply<{ artifact: ListedArtifact }>() } as const;

const newText = z.object({
  /** The kind that the desktop shows it as. */
  label: z.enum(ARTIFACT_KINDS),
  slug: requiredText(120),
  version: requiredText(32),
  name: requiredText(200),
  description,
  tags,
  source_yaml: sourceText,
  enabled: z.boolean(),
});
export type NewText = z.output<typeof newText>;

/** What is left out stays as it is. */
const artifactChange = newText
  .pick({ name: true, description: true, tags: true, source_yaml: true, enabled: true })
  .partial()
  .extend({ revision: requiredText(100) });
export type ArtifactChange = z.output<typeof artifactChange>;

/** The artifact as an editor opened it. Saving over it is refused with 409 once its text was changed elsewhere. */
const editBase = z.object({ id: requiredText(200), source_yaml: sourceText });
export type EditBase = z.output<typeof editBase>;
/** False refuses with 409 `id_taken` what would take the place of another artifact than `base`. */
const replaces = z.boolean().default(true);

export const artifactsApi = {
  /** While `known` is the library's `revision`, the list is left empty. With `heads`, own artifacts come without texts. */
  "GET /v1/artifacts": {
    access: "account",
    query: z.object({
      limit: pageLimit(100, 2_000),
      known: z.string().max(100).optional(),
      heads: z.literal("true").optional(),
      /** Each word must stand in an artifact's name or text. */
      q: z.string().max(200).optional(),
    }),
    reply: reply<{ artifacts: ListedArtifact[]; revision: string }>(),
  },
  "GET /v1/artifacts/:id": oneArtifact,
  "POST /v1/artifacts/texts": { ...oneArtifact, isHeavy: true, body: newText, maxBodyBytes },
  "PATCH /v1/artifacts/:id": {
    ...oneArtifact,
    isHeavy: true,
    body: artifactChange,
    maxBodyBytes,
  },
  "DELETE /v1/artifacts/:id": { access: "account", reply: emptyReply },
  "POST /v1/artifacts/:id/revoke": { access: "account", reply: emptyReply },
  "POST /v1/artifacts": {
    access: "account",
    isHeavy: true,
    body: z.looseObject({
      kind: z.enum(KINDS),
      artifact_id: requiredText(200).optional(),
      slug: requiredText(200),
      version: requiredText(64).default("1.0.0"),
      name: z.string().max(200).default(""),
      description: description.default(""),
      tags: tags.default([]),
      body: jsonObject,
      source: z.string().max(200).default("user"),
      source_yaml: sourceText.default(""),
      base: editBase.optional(),
      replaces,
    }),
    reply: reply<{ artifact: Artifact }>(),
    maxBodyBytes,
  },
  "GET /themes": { access: "account", reply: reply<{ items: Artifact[]; themes: Artifact[] }>() },

  "POST /v1/dwp/validate": {
    access: "account",
    body: documentBody,
    reply: reply<DwpValidationResult>(),
    maxBodyBytes,
  },
  /** Without `enable`, a replaced artifact keeps its switch. */
  "POST /v1/dwp/import": {
    access: "account",
    isHeavy: true,
    body: documentBody.extend({ enable: z.boolean().optional(), base: editBase.optional(), replaces }),
    reply: reply<Artifact>(),
    maxBodyBytes,
  },
  "POST /v1/dwp/save-batch": {
    access: "account",
    body: z.object({
      artifacts: z
        .array(z.object({ kind: z.string(), content_yaml: z.string(), suggested_name: z.string() }))
        .max(200),
      /** False stores new artifacts switched off. */
      enable: z.boolean().default(true),
    }),
    reply: reply<{
      saved: number;
      total: number;
      failed: number;
      skipped: number;
      /** Which of the sent ones were not saved, by their places, and why. */
      failures: { at: number; reason: string }[];
    }>(),
    maxBodyBytes,
  },
  "POST /v1/dwp/estimate": {
    access: "account",
    isIdempotent: true,
    isHeavy: true,
    body: z.object({ refs: z.array(z.object({ kind: z.string(), id: z.string() })).max(100) }),
    reply: reply<DwpCostEstimate>(),
  },
  /** Rates the marketplace's item that the artifact came from. */
  "POST /v1/dwp/rate/:kind/:id": {
    access: "account",
    isIdempotent: true,
    body: z.object({ stars: z.number().int().min(1).max(5), comment: z.string().max(2_000).optional() }),
    reply: emptyReply,
  },
  "PATCH /v1/dwp/order/:kind/:id": {
    access: "account",
    body: z.object({ direction: z.enum(["up", "down"]) }),
    reply: reply<{ moved: boolean }>(),
  },
  "GET /dwp/export/:kind/:id": { access: "account", reply: rawReply },
  "GET /rooms/users/me/guidelines/export": {
    access: "account",
    reply: rawReply,
    alias: ["GET /v1/rooms/users/me/guidelines/export"],
  },

  "POST /import/claude-skill": { ...converter, body: fileContent },
  "POST /import/cursor-rules": { ...converter, body: fileContent },
  "POST /import/chatgpt-gpt": { ...converter, body: z.object({ export: z.unknown() }) },
  "POST /import/continue-config": { ...converter, body: z.object({ config: z.unknown() }) },
} satisfies Contract;
