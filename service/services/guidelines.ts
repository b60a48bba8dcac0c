/** An account's personal guidelines, and the instruction that they become. */
import {
  EMPHASIS_AXES,
  type EmphasisAxis,
  type EmphasisLevel,
  FREE_TEXTS,
  hasActiveGuidelines,
  type StoredGuidelines,
  type UserGuidelines,
  withGuidelineDefaults,
} from "#common/guidelines.ts";
import type { ServiceContext } from "../context.ts";
import { createRecords } from "./records.ts";

/**
 * Each phrase is the object of a sentence in `WORDINGS`, so it has to read well after "touch on",
 * "emphasis on" and "Include", and carries no full stop.
 */
const SUBJECTS: Record<EmphasisAxis, string> = {
  stem: "science, technology, engineering and mathematics",
  humanities: "history, literature, philosophy and the arts",
  growth_mindset: "effort, resilience and learning from failure",
  critical_thinking: "questioning, reasoning and evidence",
  environmentalism: "sustainability and environmental awareness",
  religion: "spiritual and faith-based perspectives",
};

/**
 * "off" has no wording because such an axis adds no line. "strong" for `stem` gives "Put strong
 * emphasis on science, technology, engineering and mathematics."
 */
const WORDINGS: Record<Exclude<EmphasisLevel, "off">, (subject: string) => string> = {
  light: (subject) => `Where it fits, touch on ${subject}.`,
  strong: (subject) => `Put strong emphasis on ${subject}.`,
  general: (subject) => `Include ${subject}, without favouring one tradition.`,
  "tradition-specific": (subject) => `Include ${subject} from the user's own tradition, where you know it.`,
};

/**
 * The bounds belong to the stronger side: 0.75 already gives the middle wording, and 1.5 the one
 * that takes priority.
 */
function introduce(weight: number): string {
  if (weight < 0.75) return "The user's personal guidelines. Let them colour an answer only slightly:";
  if (weight < 1.5) return "The user's personal guidelines. Follow them where they apply:";
  return "The user's personal guidelines. They take priority over other context and shape every answer:";
}

/** Undefined when none is active. */
function describeGuidelines(guidelines: UserGuidelines): string | undefined {
  if (!hasActiveGuidelines(guidelines)) return undefined;
  const { toggles, free_text, blend_weight } = guidelines;
  // The lines follow the order of `EMPHASIS_AXES`, whatever order the toggles were stored in.
  const emphases = EMPHASIS_AXES.flatMap(({ key }) => {
    const level = toggles[key];
    return level === "off" ? [] : WORDINGS[level](SUBJECTS[key]);
  });
  // A text of nothing but white space counts as empty and leaves no bare label behind.
  const texts = FREE_TEXTS.flatMap(({ key, label }) =>
    free_text[key].trim() ? `${label}: ${free_text[key].trim()}` : [],
  );
  // The introduction comes first and so gets no dash, while each later entry starts a list item. A
  // free text with line breaks of its own has the dash on its first line only.
  return [introduce(blend_weight), ...emphases, ...texts].join("\n- ");
}

export function createGuidelines({ use }: ServiceContext) {
  const records = use(createRecords);
  const find = (accountId: string) => records.find<StoredGuidelines>(accountId, "guidelines");
  return {
    /** Undefined when the account has never saved any. */
    find,
    save: (accountId: string, guidelines: StoredGuidelines): void =>
      records.put(accountId, "guidelines", guidelines),
    // Built from the stored record at each call, so no copy here can go stale after `save`.
    // Without a record, the defaults decide whether there is an instruction.
    findInstruction: (accountId: string) => describeGuidelines(withGuidelineDefaults(find(accountId))),
  };
}
