/** Personal data that has a form of its own, as the shared table finds it, in the groups of the chat's placeholders. */

import { createKnownValues } from "#common/redaction/knownValues.ts";
import type { NamedEntity } from "#common/redaction/names/namedEntity.ts";
import { detectorsOf } from "#common/redaction/pseudonyms.ts";
import { type Detection, detect } from "#common/redaction/redaction.ts";

/** A rule of the account can block each of these, so the service knows them too. */
const GROUPS = new Map([
  ["email_address", "EMAIL"],
  ["phone_number", "PHONE"],
  ["us_ssn", "SSN"],
  ["credit_card", "CARD"],
]);

/** What the service hides in attached texts too, at every level: an "ENTITY" to a model. Any other number is a "NUMBER". */
const SECRET_IDS = new Set(
  detectorsOf("credentials")
    .flat()
    .map(({ id }) => id),
);
const groupOf = (id: string) => GROUPS.get(id) ?? (SECRET_IDS.has(id) ? "ENTITY" : "NUMBER");

/** By their owners, the texts that come again with each question: searching a long chat takes seconds. */
const searched = new WeakMap<object, readonly Detection[]>();

/** What has a form, and what an earlier text has given away: a password often stands alone in the next question. */
export function detectPiiByPattern(
  text: string,
  replaced: ReadonlyMap<string, string> = new Map(),
  owner?: object,
): NamedEntity[] {
  const formed = (owner && searched.get(owner)) ?? detect(text, detectorsOf("balanced"));
  if (owner) searched.set(owner, formed);
  const known = createKnownValues({ takesCodes: true });
  for (const [token, value] of replaced) known.add({ label: "", token, value });
  const toEntity = (entity_group: string, { start, end }: { start: number; end: number }) => ({
    ...{ entity_group, start, end },
    word: text.slice(start, end),
  });
  return [
    ...formed.map((found) => toEntity(groupOf(found.rule.id), found)),
    ...known.find(text).map((found) => toEntity("ENTITY", found)),
  ];
}
