/** Reads the manifest of a privacy pack that came from outside. */
import { z } from "zod";
import {
  findSyntaxError,
  MAX_CATEGORIES,
  MAX_PATTERNS,
  PACK_CATEGORIES,
  PATTERN_VALIDATORS,
  type PseudonymizerPackManifest,
  RECOMMENDED_MODES,
  validateMetadata,
  validatePatterns,
} from "#common/catalogue/manifest.ts";
import { createPatternCheck } from "../../../services/userPatterns.ts";

const manifestShape = z.object({
  schema_version: z.literal("1"),
  slug: z.string(),
  name: z.string().max(200),
  version: z.string().max(64),
  description: z.string().max(4_000),
  categories: z.array(z.enum(PACK_CATEGORIES)).max(MAX_CATEGORIES),
  author_user_id: z.literal("self"),
  recommended_mode: z.enum(RECOMMENDED_MODES).default("balanced"),
  license: z.string().max(200).optional(),
  patterns: z
    .array(
      z.object({
        id: z.string().max(100),
        label: z.string().max(200),
        prefix: z.string(),
        regex: z.string().max(2_000),
        flags: z.enum(["", "i", "u", "iu", "ui"]).optional(),
        validate: z.enum(PATTERN_VALIDATORS).optional(),
      }),
    )
    .max(MAX_PATTERNS),
  signature: z.string().max(1_000).optional(),
});

/** There is a manifest only when there are no errors. */
export function readManifest(value: unknown): { manifest?: PseudonymizerPackManifest; errors: string[] } {
  const { data: manifest, error } = manifestShape.safeParse(value);
  if (!manifest)
    return {
      errors: error.issues
        .slice(0, 20)
        .map(({ path, message }) => `${path.join(".") || "manifest"}: ${message}.`),
    };
  const errors = [...validateMetadata(manifest), ...validatePatterns(manifest.patterns)];
  if (errors.length > 0) return { errors };
  const findPatternProblem = createPatternCheck();
  for (const [at, { regex, flags }] of manifest.patterns.entries()) {
    const unusable = findPatternProblem(regex, flags?.includes("i"));
    const problem = findSyntaxError(regex, flags) || (unusable && `the regular expression ${unusable}`);
    if (problem) errors.push(`Pattern ${at + 1}: ${problem}`);
  }
  return errors.length > 0 ? { errors } : { manifest, errors };
}
