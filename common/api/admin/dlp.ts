/** Data-loss prevention: what the service redacts from every account's turns. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { requiredText, saveBase } from "../schemas.ts";

/**
 * `flags` accepts nothing but “g” and may be left out, so a parsed pattern always carries it.
 */
const customPattern = z.object({
  id: requiredText(64),
  label: requiredText(100),
  pattern: requiredText(500),
  flags: z.literal("g").default("g"),
});
export type CustomPattern = z.output<typeof customPattern>;

/**
 * An empty object parses to the regex tier with no patterns and no denylist. Ids must be unique:
 * two patterns with the id “a” make a set of 1 against a length of 2, and are refused. Labels may
 * repeat. The check sits on the array, so the profile stays a plain object that the PUT route can
 * extend with `base`.
 */
const profile = z.object({
  tiers: z
    .array(z.enum(["regex", "custom", "semantic"]))
    .max(3)
    .default(["regex"]),
  customPatterns: z
    .array(customPattern)
    .max(50)
    .refine(
      (patterns) => new Set(patterns.map(({ id }) => id)).size === patterns.length,
      "Pattern ID already exists.",
    )
    .default([]),
  customDenylist: z.array(requiredText(200)).max(1_000).default([]),
});
export type DlpProfile = z.output<typeof profile>;

export interface DlpPreview {
  text: string;
  total: number;
  redactions: { label: string; count: number }[];
}

/**
 * The preview's body carries text but no profile, so a draft cannot be tried through it.
 */
export const dlpApi = {
  /** No profile acts before one is saved. Without `finds_names` the semantic tier is unavailable. */
  "GET /v1/dlp": {
    access: "admin",
    audit: false,
    reply: reply<{ profile: DlpProfile; saved: boolean; finds_names: boolean }>(),
  },
  "PUT /v1/dlp": {
    access: "admin",
    audit: "dlp_profile.save",
    body: profile.extend({ base: saveBase }),
    reply: emptyReply,
  },
  "POST /v1/dlp/preview": {
    access: "admin",
    isIdempotent: true,
    audit: false,
    body: z.object({ text: z.string().max(100_000) }),
    reply: reply<DlpPreview>(),
  },
} satisfies Contract;
