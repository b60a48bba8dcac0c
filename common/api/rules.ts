/** The rules library: its lists, playbooks made of steps, and packs. Documents come in through `artifacts.ts`. */
import { z } from "zod";
import type { Artifact } from "./artifacts.ts";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { knownEncryptionSalt, profileBlob, requiredText, saveBase } from "./schemas.ts";

const playbookStep = z.looseObject({
  kind: z.enum(["policy", "guideline", "persona", "playbook"]),
  ref_id: requiredText(200),
  name: z.string().max(200).default(""),
  note: z.string().max(1_000).optional(),
  order: z.number().int().min(0),
});
export type PlaybookStep = z.output<typeof playbookStep>;
/** For the steps of a document that was written by hand. */
export const playbookSteps = z.array(playbookStep).max(50);

const playbookFields = z.object({
  name: requiredText(80),
  description: z.string().trim().max(500).optional(),
  steps: playbookSteps,
});
export type PlaybookFields = z.output<typeof playbookFields>;

export interface Playbook extends Artifact {
  readonly display_name: string;
  readonly step_count: number;
  /** Those that name another artifact. */
  readonly steps: readonly PlaybookStep[];
  /** Those that are written out in the document. */
  readonly written_steps: readonly string[];
  /** The `ref_id`s of steps that tell nothing, since what they name is gone or off. A list of playbooks leaves them out. */
  readonly silent_steps?: readonly string[];
}

/** Something that a playbook's step can name, with the text that it adds to the instructions. */
export interface StepSource {
  readonly id: string;
  readonly name: string;
  readonly content: string;
}

export interface Skill {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly builtin: boolean;
  readonly prompt_text: string;
}

export type SafetyTier = "safe" | "caution" | "restricted";

export interface Pack {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly install_count: number;
  readonly persona_count: number;
  readonly policy_count: number;
  readonly guideline_count: number;
  readonly profile_tags: readonly string[];
  readonly safety_tier: SafetyTier;
  readonly caution_banner?: string;
  readonly restricted_disclaimer?: string;
  readonly family_child_blocked: boolean;
}

/** Each list stands twice: under its own name and as `items`. */
const listOf = <Name extends string, Row = Artifact>(...alias: `GET /${string}`[]) =>
  ({ access: "account", reply: reply<Record<Name | "items", Row[]>>(), alias }) as const;
const change = { access: "account", reply: emptyReply } as const;
/** Without `enabled`, it turns over whatever is stored. */
const toggle = { ...change, body: z.object({ enabled: z.boolean().optional() }) } as const;

export const rulesApi = {
  "GET /policies": listOf<"policies">("GET /v1/policies"),
  "GET /guidelines": listOf<"guidelines">("GET /v1/guidelines"),
  "GET /playbooks": listOf<"playbooks", Playbook>("GET /v1/playbooks"),
  "GET /strategies": listOf<"strategies">("GET /v1/strategies"),
  "PATCH /v1/policies/:id/toggle": toggle,
  "PATCH /v1/guidelines/:id/toggle": toggle,
  "PATCH /v1/playbooks/:id/toggle": toggle,
  "DELETE /policies/:id": change,
  "DELETE /guidelines/:id": change,
  "DELETE /playbooks/:id": { ...change, alias: ["DELETE /v1/playbooks/:id"] },
  "DELETE /strategies/:id": change,

  "GET /v1/playbooks/:id": { access: "account", reply: reply<Playbook>() },
  "POST /v1/playbooks": {
    access: "account",
    isHeavy: true,
    body: playbookFields,
    reply: reply<{ id: string }>(),
  },
  /** With a `base`, fields that are left out stay as they are. */
  "PUT /v1/playbooks/:id": {
    ...change,
    isHeavy: true,
    body: playbookFields.partial().extend({ base: saveBase }),
  },
  /** The phrases that the account's own rules block now. */
  "GET /v1/policies/blocked-phrases": { access: "account", reply: reply<{ phrases: string[] }>() },
  "GET /v1/policies/templates": { access: "account", reply: reply<{ templates: StepSource[] }>() },
  "GET /v1/policies/templates/:id": { access: "account", reply: reply<StepSource>() },
  "GET /v1/rooms/users/me/guidelines/:id": { access: "account", reply: reply<StepSource>() },
  "GET /v1/skills": { access: "account", reply: reply<{ skills: Skill[] }>() },

  "GET /v1/packs": { access: "account", reply: reply<{ packs: Pack[] }>() },
  /** Answers the look that the pack brings: themes live in the browser, so the page puts it on. */
  "POST /v1/packs/:id/install": {
    ...change,
    isIdempotent: true,
    body: z.object({ acknowledged: z.boolean().default(false) }),
    reply: reply<{ theme?: Readonly<Record<string, unknown>> }>(),
  },
  "GET /v1/behaviors": {
    access: "account",
    reply: reply<{ behaviors: { id: string; name: string; description?: string | null }[] }>(),
  },
  /** The profile is encrypted under the account's content key, which the service never has. */
  "GET /v1/profile": { access: "account", reply: reply<{ profile_blob?: string }>() },
  /** Null removes it. Refused when it is no longer the one that the change was made to. */
  "PUT /v1/profile": {
    access: "account",
    body: z.object({
      profile_blob: profileBlob.nullable(),
      base: profileBlob.nullable(),
      encryption_salt: knownEncryptionSalt,
    }),
    reply: emptyReply,
  },
} satisfies Contract;
