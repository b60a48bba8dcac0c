/** The three ways to submit an item, each read into a listing. What could not be installed is refused here. */
import { randomBytes } from "node:crypto";
import type { PromptSubmission, TemplateSubmission } from "#common/api/marketplace.ts";
import { AUDIENCES, isOffered, PRIVACY_PACK_KIND, PROMPT_KIND } from "#common/catalogue/kinds.ts";
import { validateTemplate } from "#common/catalogue/validateTemplate.ts";
import { isArtifactKind, isDwpKind, slugify, withoutScope } from "#common/dwp/artifactForm.ts";
import { asRecord, textList, trimText } from "#common/normalise.ts";
import { csvToList } from "#common/text.ts";
import { parseRoutine } from "#node/routines/document.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { badRequest } from "../../../errors.ts";
import { readGuideline } from "../../../services/artifacts/guideline.ts";
import { readPolicy } from "../../../services/artifacts/policy.ts";
import { requireUsablePattern } from "../../../services/artifacts/redactionPattern.ts";
import { createReport } from "../../../services/artifacts/report.ts";
import { requireValidDocument } from "../../../services/artifacts/validate.ts";
import { parseYamlMapping } from "../../../services/artifacts/yaml.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { readManifest } from "../privacyPacks/readManifest.ts";
import { readMembers, writeDocument } from "./documents.ts";
import type { Listing } from "./listing.ts";

/**
 * What each reader returns: a listing without its author, because the readers work from the
 * submitted text alone and never see the account.
 */
export type UnsignedListing = Omit<Listing, "author">;

const MAX_PROMPT_TAGS = 10;
const MAX_SLUG_LENGTH = 80;
/**
 * These fill the fields a submission leaves open, and every reader spreads them first so that its
 * own values win. The spread copies only references, so all listings built from here share these
 * arrays: replace a list, never push to it.
 */
const DEFAULTS = { tags: [], audience: AUDIENCES, categories: [], isListed: true, isVerified: false };

/**
 * Commas go because a prompt's tags travel as one comma-separated text, where a tag holding a
 * comma would come back as two. Duplicates are dropped last, so "Law" and "law" become one tag, as
 * do two long tags that agree in their first 40 characters.
 */
const normaliseTags = (tags: readonly string[]) => [
  ...new Set(tags.map((tag) => tag.toLowerCase().replaceAll(",", " ").slice(0, 40))),
];

/** Refuses what would do nothing, or could not be installed. */
function requireEffect(kind: string, document: Record<string, unknown>, yaml: string): void {
  const body = asRecord(document.body);
  const report = createReport();
  // Called only for what it throws; the parsed routine is dropped.
  if (kind === "routine") parseRoutine(yaml);
  requireUsablePattern({ kind, body });
  // The report is handed to the two readers but not read here: only the missing rules or the
  // missing instruction count. One character is enough to tell whether a memory has content. A
  // source's address must be absolute, since `canParse` gets no base, so an absent one counts as
  // empty too.
  const isEmpty =
    (document.kind === "policy" && readPolicy(document, report).rules.length === 0) ||
    (document.kind === "guideline" && readGuideline(document, report).instruction === "") ||
    (kind === "memory" && trimText(body.content, 1) === "") ||
    (kind === "source" && !URL.canParse(trimText(body.url, 2_000)));
  if (isEmpty) throw badRequest(`body: With this body, the ${kind} would do nothing.`);
}

export function readTemplate(template: TemplateSubmission): UnsignedListing {
  // Only the first issue is reported, so an author with several mistakes meets them one at a time.
  const [issue] = validateTemplate(template);
  if (issue) throw badRequest(`${issue.path}: ${issue.msg}.`);
  const { id: slug, kind, version, name, description, tags, audience, body } = template;
  if (!isOffered(kind)) throw badRequest(`kind: Nothing here would act on items of the kind "${kind}".`);
  const head = { slug, kind, version, name, description };
  // The item is written out and parsed again, so that the checks below judge the document as it
  // will be stored and not the submitted object. The kind found in the written form decides
  // whether it is checked as a document or taken as parsed.
  const yaml = writeDocument(head, body);
  const written = parseYamlMapping(yaml);
  const isDocument = isDwpKind(written.kind);
  const document = isDocument ? requireValidDocument(yaml).body : written;
  requireEffect(kind, document, yaml);
  // A routine keeps its content beside `meta` and not under `body`, as `readPublishedFile` also
  // assumes, so its body comes from the submission. Only a pack gets `members`.
  return {
    ...DEFAULTS,
    ...head,
    audience,
    yaml,
    tags: normaliseTags(tags),
    body: isDocument ? document : kind === "routine" ? body : document.body,
    ...(kind === "pack" && { members: readMembers(body) }),
  };
}

/** A name without Latin letters still gets one slug, and always the same. */
function slugOfPrompt(name: string): string {
  // Cutting at 80 characters can leave a separator at the end, so the shortened text goes through
  // `slugify` once more.
  const slug = slugify(slugify(name).slice(0, MAX_SLUG_LENGTH));
  // "/app/prompts/publish" is the publishing form.
  if (slug.length >= 3 && slug !== "publish") return slug;
  // Reached by names that leave fewer than three characters, such as "AI", and by "publish". The
  // name is lowercased before hashing, so "AI" and "ai" share a slug.
  return `prompt-${sha256Hex(name.toLowerCase()).slice(0, 10)}`;
}

const nextVersion = (version: string) => {
  // "1.4.2" becomes "1.5.0", and a bare "2" becomes "2.1.0" because a missing minor number counts
  // as 0.
  const [major, minor = 0] = version.split(".").map(Number);
  return `${major}.${minor + 1}.0`;
};

/** A published prompt as the form shows it. */
const formOfPrompt = ({ name, description, body, categories, tags }: Listing) => ({
  name,
  description,
  body,
  categories,
  primary_category: categories[0],
  tags: tags.join(", "),
});

/** `earlier` is the author's own prompt that this one replaces. What another tab has published of it meanwhile stays. */
export function readPrompt(submission: PromptSubmission, earlier?: Listing): UnsignedListing {
  // The stored prompt is first put into the form's shape, with its tags as one text, so that both
  // sides of the merge have the same fields.
  const prompt = earlier ? mergeSaved(formOfPrompt(earlier), submission) : submission;
  const { name, description, body, categories, primary_category } = prompt;
  const tags = normaliseTags(csvToList(prompt.tags));
  // Counted after normalising, so eleven tags of which two differ only in case still pass.
  if (tags.length > MAX_PROMPT_TAGS) throw badRequest(`A prompt may have ${MAX_PROMPT_TAGS} tags.`);
  if (!categories.includes(primary_category))
    throw badRequest("The primary category must be one of the chosen ones.");
  // An update keeps the listing state of the earlier prompt; the submitted visibility matters only
  // the first time.
  const isListed = earlier?.isListed ?? prompt.visibility === "public";
  // An unlisted prompt is not reviewed, so nobody may come upon its slug by guessing or by searching for a word.
  const freshSlug = isListed ? slugOfPrompt(name) : `${slugOfPrompt(name)}-${randomBytes(8).toString("hex")}`;
  // An update keeps its slug even when the name changes, and only its version moves on.
  const { slug, version } = earlier
    ? { ...earlier, version: nextVersion(earlier.version) }
    : { slug: freshSlug, version: "1.0.0" };
  const head = { slug, kind: PROMPT_KIND, version, name, description };
  // The primary category must come first, because `formOfPrompt` reads it back from
  // `categories[0]`. With "legal" chosen as primary among "writing" and "legal", the list becomes
  // "legal", "writing".
  return {
    ...DEFAULTS,
    ...head,
    tags,
    body,
    categories: [...new Set([primary_category, ...categories])],
    isListed,
    // Installed, a prompt is a playbook that "/capability" starts.
    yaml: writeDocument({ ...head, kind: "playbook" }, body),
  };
}

/** A privacy pack's manifest, a document that the service applies, or one of the artifact editor's other kinds. */
export function readPublishedFile(yaml: string, document: Record<string, unknown>): UnsignedListing {
  // A privacy pack is known by its shape alone: it has `patterns`, but neither `kind` nor `meta`.
  // This has to be settled before the branches below, which rely on one of those two.
  if (!("kind" in document) && !("meta" in document) && "patterns" in document) {
    const { manifest, errors } = readManifest(document);
    if (!manifest) throw badRequest(errors.slice(0, 3).join(" "));
    const { slug, version, name, description, categories } = manifest;
    return {
      ...DEFAULTS,
      kind: PRIVACY_PACK_KIND,
      slug,
      version,
      name,
      description,
      categories,
      tags: categories,
      body: manifest,
      yaml,
    };
  }
  // These kinds have no document check of their own, so their fields are trimmed into a template
  // and pass through the checks of `readTemplate`.
  if (!("meta" in document) && isArtifactKind(document.kind) && !isDwpKind(document.kind)) {
    const listing = readTemplate({
      kind: document.kind,
      id: slugify(withoutScope(trimText(document.id, MAX_SLUG_LENGTH))),
      version: trimText(document.version, 64),
      name: trimText(document.name, 200),
      description: trimText(document.description, 4_000),
      tags: textList(document.tags, 20, 40),
      audience: [...AUDIENCES],
      body: document.body,
    });
    // The listing carries the uploaded text in place of the one `readTemplate` wrote.
    return { ...listing, yaml };
  }
  // Whatever stands beside `meta` is the routine's body. Its name falls back to the id without its
  // scope.
  const { meta, ...rest } = document;
  const head = asRecord(meta);
  if (head.kind === "routine")
    return readTemplate({
      kind: "routine",
      id: slugify(withoutScope(trimText(head.id, MAX_SLUG_LENGTH))),
      version: trimText(head.version, 64),
      name: trimText(head.name, 120) || withoutScope(trimText(head.id, MAX_SLUG_LENGTH)),
      description: trimText(head.description, 4_000),
      tags: textList(head.tags, 20, 40),
      audience: [...AUDIENCES],
      body: rest,
    });
  // Everything else must pass as a document. Tags are cut to 20 before duplicates go, so fewer may
  // remain.
  const { kind, slug, version, name, description, tags, body } = requireValidDocument(yaml);
  return {
    ...DEFAULTS,
    kind,
    slug,
    version,
    name,
    description,
    tags: normaliseTags(tags.slice(0, 20)),
    body,
    yaml,
  };
}
