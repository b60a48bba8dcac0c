/** The settings that a team can lock, with the value that each starts on. */
import type { LockableField, TeamLockedFields } from "#common/people/teams.ts";

/**
 * A mapped type over LockableField, so a field added to that union does not compile until it has a
 * row here, and a row for an unknown field is refused. The type of `first` follows its own field:
 * a switch starts on true, reasoning on "auto" and max_tokens on 4096.
 */
type Table = {
  [Field in LockableField]: { label: string; description: string; first: TeamLockedFields[Field] };
};

/**
 * Annotated with Table instead of inferred, so a start value of the wrong type is reported at its
 * own row and not where the table is read.
 */
export const TEAM_LOCKABLE_FIELDS: Table = {
  apply_policy: {
    label: "Apply team policy",
    description: "Enforce team-level AI policies on all conversations",
    first: true,
  },
  save_history: {
    label: "Save conversation history",
    description: "Require conversations to be saved for compliance",
    first: true,
  },
  inject_context: {
    label: "Inject team context",
    description: "Auto-inject team memory into every conversation",
    first: true,
  },
  prompt_engineering: {
    label: "Allow prompt engineering",
    description: "Members cannot switch prompt rewriting off in their web chat's settings",
    first: true,
  },
  apply_memory: {
    label: "Apply user memory",
    description: "Allow personal memory to influence conversations",
    first: true,
  },
  web_search: {
    label: "Allow web search",
    description: "Members always use web search, where their model offers it",
    first: true,
  },
  reasoning: {
    label: "Reasoning mode",
    description: "Lock the reasoning depth for all members",
    first: "auto",
  },
  max_tokens: {
    label: "Max tokens per response",
    description: "Cap the response length for budget control",
    first: 4_096,
  },
};
