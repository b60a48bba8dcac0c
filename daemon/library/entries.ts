/** An artifact as the window knows it, wherever it lies. */
import { foldText } from "#common/foldText.ts";
import type { ARTIFACT_KINDS, ARTIFACT_WEB_USES } from "#common/vocabulary.ts";

export interface Identity {
  readonly slug: string;
  readonly version: string;
}

export interface Description extends Identity {
  readonly kind: (typeof ARTIFACT_KINDS)[number];
  readonly name: string;
  readonly description: string;
  readonly tags: readonly string[];
}

/** What the user writes. */
export interface Fields extends Description {
  readonly content: string;
  readonly status: "draft" | "published";
}

export interface Entry extends Fields {
  readonly source: string;
  readonly updatedAt?: string;
}

export interface AccountEntry extends Entry {
  /** The service's. */
  readonly id: string;
  readonly builtin: boolean;
  readonly revision: string;
  readonly instructions: string;
  readonly webUse: (typeof ARTIFACT_WEB_USES)[number];
}

export interface Filter {
  readonly kind: string | undefined;
  readonly query: string;
}

export const keyOf = ({ slug, version }: Identity): string => `${slug}@${version}`;

/** Whether each word of the query stands somewhere in the text or in what describes it. */
export function matcherOf({ kind, query }: Filter) {
  const words = foldText(query).split(/\s+/).filter(Boolean);
  return (item: Description & Pick<Fields, "content">): boolean => {
    if (kind && item.kind !== kind) return false;
    if (words.length === 0) return true;
    const text = foldText([item.name, item.description, item.slug, ...item.tags, item.content].join(" "));
    return words.every((word) => text.includes(word));
  };
}
