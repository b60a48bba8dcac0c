/** Personal data that has a form of its own, as the shared table finds it, in the groups of the chat's placeholders. */
import type { NamedEntity } from "#common/redaction/names/namedEntity.ts";
import { detectorsOf } from "#common/redaction/pseudonyms.ts";
import { detect } from "#common/redaction/redaction.ts";

/**
 * Every other detail, such as a key or an account number, is an "ENTITY" to a model. A rule of the account can block each
 * of these, so the service knows them too.
 */
const GROUPS = new Map([
  ["email_address", "EMAIL"],
  ["phone_number", "PHONE"],
  ["us_ssn", "SSN"],
  ["credit_card", "CARD"],
]);

/** The findings in text order; none overlaps another. */
export const detectPiiByPattern = (text: string): NamedEntity[] =>
  detect(text, detectorsOf("balanced")).map(({ rule, start, end }) => ({
    entity_group: GROUPS.get(rule.id) ?? "ENTITY",
    start,
    end,
    word: text.slice(start, end),
  }));
