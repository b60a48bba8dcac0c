/** The people, organisations and places that a model finds in a text. */

/** A finding in a text. Offsets are UTF-16 code units, the end exclusive. */
export interface NamedEntity {
  /** "PER", "ORG", "LOC" or "MISC" of the model; pattern findings have groups of their own. */
  readonly entity_group: string;
  readonly start: number;
  readonly end: number;
  readonly word: string;
}

const WELL_KNOWN_ORGS = new Set(
  `google microsoft amazon apple meta openai anthropic nvidia tesla netflix twitter x facebook github gitlab
   cloudflare vercel heroku stripe twilio slack notion figma linear jira confluence`.split(/\s+/),
);

/** Everybody knows these, so hiding them would only spoil the question. */
export const isWellKnown = ({ entity_group, word }: NamedEntity): boolean =>
  entity_group === "ORG" && WELL_KNOWN_ORGS.has(word.replace(/^##/, "").toLowerCase());
