/** The three ways to submit an item, each read into a listing. What could not be installed is refused here. */
import { randomBytes } from "node:crypto";
import type { PromptSubmission, TemplateSubmission } from "#common/api/marketplace.ts";
import { AUDIENCES, PRIVACY_PACK_KIND, PROMPT_KIND } from "#common/catalogue/kinds.ts";
import { validateTemplate } from "#common/catalogue/validateTemplate.ts";
import { csvToList, isArtifactKind, isDwpKind, slugify, withoutScope } from "#common/dwp/artifactForm.ts";
import { textList, trimText } from "#common/normalise.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { badRequest } from "../../../errors.ts";
import { requireValidDocument } from "../../../services/artifacts/validate.ts";
import { parseYamlMapping } from "../../../services/artifacts/yaml.ts";
import { readManifest } from "../privacyPacks/readManifest.ts";
import { readMembers, writeDocument } from "./documents.ts";
import type { Listing } from "./listing.ts";

export type UnsignedListing = Omit<Listing, "author">;

const MAX_PROMPT_TAGS = 10;
const MAX_SLUG_LENGTH = 80;
const DEFAULTS = { tags: [], audience: AUDIENCES, categories: [], isListed: true, isVerified: false };

const normaliseTags = (tags: readonly string[]) => [
  ...new Set(tags.map((tag) => tag.toLowerCase().replaceAll(",", " ").slice(0, 40))),
];

export function readTemplate(template: TemplateSubmission): UnsignedListing {
  const [issue] = validateTemplate(template);
  if (issue) throw badRequest(`${issue.path}: ${issue.msg}.`);
  const { id: slug, kind, version, name, description, tags, audience, body } = template;
  const head = { slug, kind, version, name, description };
  const yaml = writeDocument(head, body);
  const document = isDwpKind(kind) ? requireValidDocument(yaml).body : parseYamlMapping(yaml);
  return {
    ...DEFAULTS,
    ...head,
    audience,
    yaml,
    tags: normaliseTags(tags),
    body: isDwpKind(kind) ? document : document.body,
    ...(kind === "pack" && { members: readMembers(body) }),
  };
}

/** A name without Latin letters still gets one slug, and always the same. */
function slugOfPrompt(name: string): string {
  const slug = slugify(slugify(name).slice(0, MAX_SLUG_LENGTH));
  // "/app/prompts/publish" is the publishing form.
  if (slug.length >= 3 && slug !== "publish") return slug;
  return `prompt-${sha256Hex(name.toLowerCase()).slice(0, 10)}`;
}

export function readPrompt(prompt: PromptSubmission): UnsignedListing {
  const { name, description, body, categories, primary_category } = prompt;
  const tags = normaliseTags(csvToList(prompt.tags));
  if (tags.length > MAX_PROMPT_TAGS) throw badRequest(`A prompt may have ${MAX_PROMPT_TAGS} tags.`);
  if (!categories.includes(primary_category))
    throw badRequest("The primary category must be one of the chosen ones.");
  const isListed = prompt.visibility === "public";
  // An unlisted prompt is not reviewed, so nobody may come upon its slug by guessing or by searching for a word.
  const slug = isListed ? slugOfPrompt(name) : `${slugOfPrompt(name)}-${randomBytes(8).toString("hex")}`;
  const head = { slug, kind: PROMPT_KIND, version: "1.0.0", name, description };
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
    return { ...listing, yaml };
  }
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
