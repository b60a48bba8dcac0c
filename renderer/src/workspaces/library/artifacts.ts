/** The kinds of reusable work, and the short names that tell one piece from another. */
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

export const slugifyArtifactName = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, LONGEST_SLUG)
    // The cut may have left a hyphen at the end, which no slug may have.
    .replace(/-$/, "");
