/** The document that an item installs, written from the body that its author gave. */
import { isDwpKind } from "#common/dwp/artifactForm.ts";
import { TESK_VERSION } from "#common/dwp/document.ts";
import { asRecord, capList, isRecord, textList } from "#common/normalise.ts";
import { writeYaml } from "../../../services/artifacts/yaml.ts";
import type { Listing } from "./listing.ts";

type Head = Pick<Listing, "slug" | "kind" | "version" | "name" | "description">;

/** In a scope of its own: an import replaces the document with the same id, which must never be the user's. */
export const installedIdOf = (slug: string) => `@marketplace/${slug}`;
export const slugOfInstalled = (id: string): string | undefined => /^@marketplace\/(.+)$/.exec(id)?.[1];

/** Kinds that are written as documents of another one, which the rules library lists, switches and applies. */
const DOCUMENT_KINDS = new Map([
  ["schema", "guideline"],
  ["knowledge-slice", "guideline"],
  ["eval-rubric", "guideline"],
  ["verifier", "policy"],
  ["cache-anchor", "policy"],
]);

/** Where an author may put plain instructions, and the key under which each kind reads them. */
const TEXT_KEYS = ["instructions", "system_prompt", "prompt", "content", "text"];
const OWN_TEXT_KEYS = new Map([
  ["guideline", "body"],
  ["playbook", "prompt"],
  ["persona", "instructions"],
  ["memory", "content"],
]);

function readBody(kind: string, body: unknown): Record<string, unknown> {
  const ownKey = OWN_TEXT_KEYS.get(kind);
  if (!isRecord(body)) return { [ownKey ?? "content"]: body };
  const givenKey = TEXT_KEYS.find((key) => typeof body[key] === "string");
  if (!ownKey || !givenKey || ownKey in body) return body;
  const { [givenKey]: text, ...rest } = body;
  return { [ownKey]: text, ...rest };
}

/** A template's `{action, match}` as a policy's rule. "allow" needs none; a rule without `match` is one already. */
function toPolicyRule(rule: unknown): unknown {
  const { action, match } = asRecord(rule);
  if (!isRecord(match)) return rule;
  if (action === "allow") return undefined;
  const trigger =
    match.type === "regex"
      ? { type: "pattern", params: { regex: match.pattern } }
      : { type: "blocked_phrases", params: { phrases: [match.pattern] } };
  return { ...trigger, on_match: [action === "warn" ? { action: "log", severity: "warning" } : { action }] };
}

function toPolicy({ data, rules, ...rest }: Record<string, unknown>) {
  const hidden = textList(asRecord(data).dlp_patterns, 100, 4_000).map((pattern) => ({
    action: "redact",
    match: { type: "regex", pattern },
  }));
  return { ...rest, rules: [...capList(hidden, 100, toPolicyRule), ...capList(rules, 100, toPolicyRule)] };
}

/** A rubric judges the finished answer, in a second pass. */
const refineBody = (kind: string, body: Record<string, unknown>) =>
  kind === "eval-rubric" ? { ...body, post_rewrite: true } : body;

export function writeDocument(
  { slug, kind: itemKind, version, name, description }: Head,
  body: unknown,
): string {
  const kind = DOCUMENT_KINDS.get(itemKind) ?? itemKind;
  const head = { kind, id: installedIdOf(slug), version, name, description };
  const content = refineBody(itemKind, readBody(kind, body));
  if (kind === "routine") {
    const { meta: _, ...own } = content;
    return writeYaml({ meta: { tesk: TESK_VERSION, ...head }, ...own });
  }
  if (!isDwpKind(kind)) return writeYaml({ tesk_version: 1, ...head, schema_version: 1, body: content });
  // The head stands first and also wins: a body must not give the document another kind or id.
  const { meta: _, ...own } = kind === "policy" ? (toPolicy(content) as Record<string, unknown>) : content;
  return writeYaml({ protocol: "dwp-artifacts/v1", ...head, ...own, ...head });
}

/** A pack names its members by their slugs in the marketplace, or as the artifact editor does. */
export function readMembers(body: unknown): string[] {
  const { constituent_slugs, includes, artifact_refs } = asRecord(body);
  const slugs = capList(constituent_slugs ?? includes ?? artifact_refs, 100, (member) => {
    const slug = isRecord(member) ? member.slug : member;
    return typeof slug === "string" ? slug : undefined;
  });
  return [...new Set(slugs)];
}
