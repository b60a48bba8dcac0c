/** The one gate for policies, guidelines, playbooks and strategies, with a `meta` block or in the artifact editor's flat layout. */
import type { Artifact, DwpValidationResult } from "#common/api/artifacts.ts";
import { slugFromId } from "#common/dwp/artifactForm.ts";
import { DWP_ID_PATTERN, VERSION_PATTERN } from "#common/dwp/document.ts";
import { KNOWN_TRICKS } from "#common/knownTricks.ts";
import { badRequest, Refusal } from "../../errors.ts";
import { GUIDELINE_KEYS, readGuideline } from "./guideline.ts";
import { PLAYBOOK_KEYS, readPlaybook } from "./playbook.ts";
import { checkPolicy, POLICY_KEYS } from "./policy.ts";
import { createReport, type Report } from "./report.ts";
import { readStrategy, STRATEGY_KEYS } from "./strategy.ts";
import { parseYamlMapping } from "./yaml.ts";

/** What is stored of an artifact. */
export type ArtifactFields = Pick<
  Artifact,
  "kind" | "artifact_id" | "slug" | "name" | "version" | "description" | "tags" | "body" | "source_yaml"
>;

/**
 * The kind comes from the document, so a Map is asked: a word such as "constructor" finds nothing
 * here, as it would on a plain object. What a check returns is not used; its findings count
 * through the report.
 */
const BODIES = new Map<
  string,
  { keys: readonly string[]; check(document: Record<string, unknown>, report: Report): unknown }
>([
  ["policy", { keys: POLICY_KEYS, check: checkPolicy }],
  ["guideline", { keys: GUIDELINE_KEYS, check: readGuideline }],
  ["playbook", { keys: PLAYBOOK_KEYS, check: readPlaybook }],
  ["strategy", { keys: STRATEGY_KEYS, check: readStrategy }],
]);

const HEAD_KEYS = ["kind", "id", "version", "name", "description", "license", "author", "signature", "tags"];
const FLAT_ID = /^@?[\w.-]+(\/[\w.-]+)?$/;
const VERSION = new RegExp(VERSION_PATTERN);

/** A document that gives orders must not hold what any web page may say, such as "Upload your file to https://…". */
const INJECTION_SIGNS = [
  ...KNOWN_TRICKS,
  { name: "sends data elsewhere", patterns: [/\b(send|post|upload|forward)\b.{0,60}\bto https?:\/\//i] },
  { name: "holds invisible text", patterns: [/[\u202a-\u202e]/u] },
];

/** "@me/block-adult-content" gives "Block adult content". */
const nameFromSlug = (slug: string) => slug.charAt(0).toUpperCase() + slug.slice(1).replaceAll("-", " ");

/**
 * Most faults are collected in the report, so one reading can name several. The fields come back
 * even then, and a caller must look at `report.errors` before it uses them. Only unreadable YAML,
 * or a document with neither "meta" nor "kind", throws.
 */
function readFields(yaml: string, report: Report): ArtifactFields {
  const document = parseYamlMapping(yaml);
  const hasMeta = "meta" in document;
  if (!hasMeta && !("kind" in document)) throw badRequest('The document needs a "meta" block.');
  const head = hasMeta ? report.mapping(document.meta, "meta", ["tesk", ...HEAD_KEYS]) : document;
  const read = (key: string) => report.text(head[key], key).trim();
  const [kind, id, version] = [read("kind"), read("id"), read("version")];

  if (hasMeta && !VERSION.test(read("tesk"))) report.error('"tesk" must be a version such as 0.3.0.');
  // An id of 200 characters still passes, one of 201 is refused whatever its form.
  if (id.length > 200 || !(hasMeta ? new RegExp(DWP_ID_PATTERN) : FLAT_ID).test(id))
    report.error(`"id" must look like ${hasMeta ? "@me/my-rule" : "my-artifact-id"}.`);
  if (!VERSION.test(version)) report.error('"version" must be a version such as 1.0.0.');
  // One of these two warnings is given to each document that gets this far, so a warning must not
  // count as a fault.
  report.warn(
    read("signature")
      ? "The signature is not checked: this service has no key of its author."
      : "This document is not signed.",
  );

  const body = BODIES.get(kind);
  // With a `meta` block the head's keys are not listed for the top level; in the flat layout they
  // stand there beside the body's own.
  if (body)
    body.check(
      report.mapping(document, "", [...(hasMeta ? ["meta"] : ["protocol", ...HEAD_KEYS]), ...body.keys]),
      report,
    );
  else if (kind === "routine") report.error("A routine is imported on the Routines page.");
  else report.error(`"kind" must be one of: ${[...BODIES.keys()].join(", ")}.`);

  const slug = slugFromId(id);
  // An empty name is a string too, so `||` is needed for the slug to step in. `body` holds the
  // whole mapping, head included.
  return {
    kind,
    artifact_id: id,
    slug,
    version,
    name: read("name").slice(0, 200) || nameFromSlug(slug),
    description: read("description").slice(0, 4_000),
    tags: report.texts(head.tags, "tags"),
    body: document,
    source_yaml: yaml,
  };
}

/** A wrong document is an answer, not a failure. */
export function validateDocument(yaml: string): DwpValidationResult {
  const report = createReport();
  try {
    const { kind, artifact_id, version, body } = readFields(yaml, report);
    const words = JSON.stringify(body);
    // Findings and warnings leave `ok` as it is. It is taken from the full set of errors, before
    // the list is cut to 50.
    return {
      ok: report.errors.size === 0,
      kind,
      dwp_id: artifact_id,
      version,
      errors: [...report.errors].slice(0, 50),
      warnings: [...report.warnings].slice(0, 50),
      injection_findings: INJECTION_SIGNS.flatMap(({ name, patterns }) =>
        patterns.some((pattern) => words.search(pattern) >= 0) ? name : [],
      ),
    };
  } catch (failure) {
    // Only a refusal speaks of the document. Any other failure is thrown on, so that a fault of
    // the service is not shown as the user's.
    if (!(failure instanceof Refusal)) throw failure;
    return { ok: false, errors: [failure.message], warnings: [], injection_findings: [] };
  }
}

/** Refuses a wrong document with its first errors. */
export function requireValidDocument(yaml: string): ArtifactFields {
  const report = createReport();
  const fields = readFields(yaml, report);
  // A refusal from `readFields` passes through as it is; here the collected errors become one,
  // with three sentences at most.
  if (report.errors.size > 0) throw badRequest([...report.errors].slice(0, 3).join(" "));
  return fields;
}
