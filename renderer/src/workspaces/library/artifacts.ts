/** The kinds of reusable work, and the short names that tell one piece from another. */
import { slugify } from "#common/dwp/artifactForm.ts";
import { foldText } from "#common/foldText.ts";
import type { Payload, Result } from "../../lib/bridge/index.ts";

export type ArtifactForm = Payload<"artifacts.create">;
type ArtifactKind = ArtifactForm["kind"];
export type ArtifactDetail = Result<"artifacts.get">;
export type Artifact = ArtifactDetail["artifact"];
export type MarketplaceItem = Result<"artifacts.browseMarketplace">["items"][number];

export const ARTIFACT_KIND_MARKS: Record<ArtifactKind, string> = {
  prompt: "Pr",
  persona: "Pe",
  playbook: "Pb",
  guideline: "Gd",
  policy: "Po",
  strategy: "St",
  routine: "Rt",
  behavior: "Bh",
  pack: "Pk",
};
export const ARTIFACT_KINDS = Object.keys(ARTIFACT_KIND_MARKS) as ArtifactKind[];

export type KindFilter = "all" | ArtifactKind;
export const LIBRARY_KIND_FILTERS: readonly KindFilter[] = ["all", ...ARTIFACT_KINDS];

const LONGEST_SLUG = 120;

const LETTER_OF_OTHER_SCRIPT = /[^\P{L}a-z]/gu;

/** A slug has Latin letters alone, so those of other scripts stand there by their numbers. */
export const slugifyArtifactName = (name: string): string =>
  slugify(
    foldText(name).replace(LETTER_OF_OTHER_SCRIPT, (letter) => letter.codePointAt(0)?.toString(36) ?? ""),
  )
    .slice(0, LONGEST_SLUG)
    // The cut may have left a hyphen at the end, which no slug may have.
    .replace(/-$/, "");
