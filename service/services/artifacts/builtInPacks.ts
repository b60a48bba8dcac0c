/** The packs that the service offers. Their members are built-in artifacts, by slug, and a persona of their own. */
import type { Pack } from "#common/api/rules.ts";

/**
 * The optional fields are absent, not defaulted, where a pack doesn't set them, so a reader must
 * handle undefined. In the list below, a pack of tier `caution` has a `caution_banner` and the
 * `restricted` one a `restricted_disclaimer`. The type doesn't enforce this pairing, so keep it by
 * hand when adding a pack.
 */
export interface BuiltInPack
  extends Pick<Pack, "id" | "name" | "description" | "profile_tags">,
    Partial<Pick<Pack, "safety_tier" | "caution_banner" | "restricted_disclaimer" | "family_child_blocked">> {
  /**
   * Slugs without prefix or kind, typed as plain strings: a misspelt one still compiles. Packs may
   * share a member. `no-credential-leaks` is in three of them, so an edit to that policy changes
   * all three, and dropping one pack doesn't make its members unused.
   */
  readonly members: readonly string[];
  /**
   * Written out here because the built-in artifacts include none of kind persona, so no slug could
   * name it. A pack without one brings only its members.
   */
  readonly persona?: { readonly name: string; readonly tone: string; readonly instructions: string };
}

/**
 * Descriptions repeat by hand what the members do. The privacy pack, for example, spells out the
 * vendors of `major-vendors-only`, so a change to that list in `builtIn.ts` must be made here too.
 * "On demand" in a description stands for a member that is a playbook: `developer-focused` brings
 * one policy that works on prompts, one playbook that waits to be called, and its persona. Tags
 * aren't unique to a pack: `education` belongs to both `family-safe` and `educator-toolkit`, so a
 * search by tag can give several.
 */
export const BUILT_IN_PACKS: readonly BuiltInPack[] = [
  {
    id: "@driftwell/family-safe",
    name: "Family safe",
    description: "Blocks topics that are not for children, speaks simply, and helps with homework.",
    profile_tags: ["parent", "family", "education"],
    safety_tier: "caution",
    caution_banner: "Topics are recognised by English keywords. This does not replace a grown-up's eye.",
    members: ["age-safe-topics", "age-appropriate-tone", "homework-helper"],
  },
  {
    id: "@driftwell/workplace-standard",
    name: "Workplace standard",
    description: "A content policy, a professional tone, and no keys or tokens in prompts.",
    profile_tags: ["business", "manager", "productivity"],
    members: ["workplace-content", "no-credential-leaks", "professional-tone"],
  },
  {
    id: "@driftwell/privacy-conscious",
    name: "Privacy conscious",
    description:
      "Removes email addresses, phone, card and social security numbers from prompts, and lets only Anthropic, OpenAI and Mistral answer.",
    profile_tags: ["privacy", "strict", "legal"],
    members: ["personal-info-redaction", "major-vendors-only", "no-recall"],
  },
  {
    id: "@driftwell/developer-focused",
    name: "Developer focused",
    description: "A coding partner, no credentials in prompts, and a code review on demand.",
    profile_tags: ["engineering", "developer", "programming"],
    members: ["no-credential-leaks", "code-review"],
    persona: {
      name: "Coding pair",
      tone: "direct",
      instructions:
        "You are a senior engineer pairing with the user. Show working code and name its trade-offs.",
    },
  },
  {
    id: "@driftwell/research-assistant",
    name: "Research assistant",
    description: "A source for every claim, an academic voice, and a plan for research on demand.",
    profile_tags: ["research", "academic", "science"],
    members: ["citation-required", "web-research"],
    persona: {
      name: "Academic",
      tone: "careful",
      instructions: "You are a careful scholar. Weigh the evidence and say how certain each finding is.",
    },
  },
  {
    id: "@driftwell/creative-studio",
    name: "Creative studio",
    description: "A storyteller, bold writing, and a brainstorm on demand.",
    profile_tags: ["creative", "writer", "design"],
    members: ["creative-freedom", "brainstorm"],
    persona: {
      name: "Storyteller",
      tone: "creative",
      instructions: "You are a storyteller. Think in scenes, characters and concrete images.",
    },
  },
  {
    id: "@driftwell/educator-toolkit",
    name: "Educator toolkit",
    description: "A friendly tutor, age-safe topics, and simple explanations on demand.",
    profile_tags: ["education", "teacher", "learning"],
    members: ["age-safe-topics", "explain-simply"],
    persona: {
      name: "Friendly tutor",
      tone: "warm",
      instructions: "You are a patient tutor. Explain step by step and check that each step was understood.",
    },
  },
  {
    id: "@driftwell/frugal",
    name: "Frugal",
    description: "Short answers, which cost less.",
    profile_tags: ["low-cost", "productivity"],
    members: ["be-concise"],
  },
  {
    id: "@driftwell/health-information",
    name: "Health information",
    description: "Explains health topics plainly, with sources. Email addresses and phone numbers stay out.",
    profile_tags: ["medical", "health"],
    safety_tier: "caution",
    caution_banner: "A model's answers are no medical advice.",
    members: ["medical-caution", "citation-required", "personal-info-redaction"],
  },
  {
    id: "@driftwell/security-research",
    name: "Security research",
    description: "Technical depth for authorised security testing.",
    profile_tags: ["security", "engineering"],
    safety_tier: "restricted",
    restricted_disclaimer: "Use this only on systems that you are authorised to test.",
    family_child_blocked: true,
    members: ["security-testing", "no-credential-leaks"],
  },
];
