/** For tests and samples: things to submit, and the way into the marketplace. */
import { buildManifest, type PseudonymizerPattern } from "#common/catalogue/manifest.ts";
import type { TestAccount, TestCloud } from "../../../../testing/testCloud.ts";
import { createSubmissions } from "../submissions.ts";

type Author = Pick<TestAccount, "post">;

async function send(author: Author, path: string, body?: object) {
  const reply = await author.post(path, body);
  if (reply.status !== 200) throw new Error(`${path}: ${reply.text}`);
  return reply.body;
}

export const sampleTemplate = (fields: object = {}) => ({
  kind: "guideline",
  id: "sea-metaphors",
  version: "1.0.0",
  name: "Sea metaphors",
  description: "Explains everything with ships and tides.",
  tags: ["tone", "writing"],
  audience: ["pro", "neutral"],
  body: { instructions: "Explain with ships and tides." },
  ...fields,
});

export const samplePrompt = (fields: object = {}) => ({
  kind: "prompt",
  name: "Plain contract summary",
  description: "Sums up a contract for somebody who is no lawyer.",
  body: "Sum up the contract in plain words, and list every deadline.",
  categories: ["legal", "writing"],
  primary_category: "legal",
  tags: "contracts, summary",
  ...fields,
});

export const sampleManifest = (pattern: Partial<PseudonymizerPattern> = {}, slug = "clinic-numbers") =>
  buildManifest(
    {
      slug,
      name: "Clinic numbers",
      version: "1.0.0",
      description: "Hides the numbers of patient records.",
      categories: ["medical"],
      recommended_mode: "strict",
    },
    [
      {
        id: "record",
        label: "Record number",
        prefix: "RECORD",
        regex: String.raw`MRN-\d+-[A-Z]+`,
        flags: "i",
        ...pattern,
      },
    ],
  );

export async function submitTemplate(author: Author, fields: object = {}): Promise<string> {
  const template = sampleTemplate(fields);
  await send(author, "/v1/templates", template);
  await send(author, `/v1/templates/${template.id}/submit`);
  return template.id;
}

export const submitPrompt = async (author: Author, fields: object = {}): Promise<string> =>
  (await send(author, "/v1/marketplace/items", samplePrompt(fields))).slug;

/** JSON is YAML too. */
export const submitFile = async (author: Author, document: object): Promise<string> =>
  (await send(author, "/v1/marketplace/publish", { yaml_text: JSON.stringify(document) })).slug;

export function approve(cloud: Pick<TestCloud, "use">, slug: string): string {
  cloud.use(createSubmissions).approve(slug);
  return slug;
}
