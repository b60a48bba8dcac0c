/** The composer's privacy preview. It uses the patterns alone, so typing never waits for the entity model. */
import { detectPiiByPattern } from "./piiPatterns.ts";
import { assignPlaceholders, formatPlaceholder, replaceEntities } from "./placeholders.ts";

export interface RedactionPill {
  readonly group: string;
  readonly original: string;
  readonly token: string;
  /** The user chose to send it unredacted. */
  readonly bypassed: boolean;
}

export function redactPii(
  text: string,
  bypass: ReadonlySet<string> = new Set(),
): { redacted: string; pills: RedactionPill[] } {
  const entities = detectPiiByPattern(text);
  let count = 0;
  const tokens = assignPlaceholders(entities, (group) =>
    formatPlaceholder(group === "SSN" ? "ID" : group, ++count),
  );
  const replaced = entities.filter(({ word }) => !bypass.has(word));
  return {
    redacted: replaceEntities(text, replaced, tokens),
    pills: entities.map(({ entity_group, word }) => ({
      group: entity_group,
      original: word,
      token: tokens.get(word) ?? "",
      bypassed: bypass.has(word),
    })),
  };
}
