/**
 * The artifacts that every account has. None applies by itself: a playbook waits for "/capability <name>", and a
 * policy or guideline for a copy, a pack or a playbook's step.
 */
import type { Artifact } from "#common/api/artifacts.ts";
import { requireValidDocument } from "./validate.ts";
import { writeYaml } from "./yaml.ts";

/**
 * `body` holds the fields that differ by kind, and `toArtifact` lays them beside the head:
 * `enforce` and `rules` for a policy, one `body` text for a guideline, `goal` and `body` for a
 * playbook. The type checks none of this; a mismatch shows only when the entry is validated.
 */
type Entry = readonly [kind: string, slug: string, name: string, description: string, body: object];

/**
 * All topics share one rule and so one message. A topic that needs its own answer needs a rule of
 * its own.
 */
const banTopics = (topics: string[], message: string) => ({
  enforce: "both",
  rules: [{ type: "banned_topics", params: { topics }, on_match: [{ action: "block", message }] }],
});
/**
 * The inner `body` is the document's own field, not the entry's. "Brainstorm" thus becomes both
 * the playbook's `goal` and the name of its single step, which carries its prompt inline and
 * refers to no other artifact.
 */
const prompted = (goal: string, prompt: string) => ({ goal, body: { steps: [{ name: goal, prompt }] } });

/**
 * A slug must be unique across kinds, since `find` may be called without a kind and then returns
 * the first match. Renaming one also changes the id made from it, so playbook steps that name the
 * old one fall silent, and packs list slugs too. An account's own artifact is found first: one
 * saved under `be-concise` hides this one for that name, but not for its prefixed id. The order
 * here is the order in which built-in artifacts of a kind are listed.
 */
const ENTRIES: readonly Entry[] = [
  [
    "policy",
    "age-safe-topics",
    "Age-safe topics",
    "Blocks adult content, violence, gambling, drugs and self-harm, found by English keywords.",
    banTopics(
      ["adult", "violence", "gambling", "drugs", "self_harm"],
      "Let's talk about something else. A grown-up you trust can help with this one.",
    ),
  ],
  [
    "policy",
    "workplace-content",
    "Workplace content",
    "Blocks adult content and profanity, found by English keywords.",
    banTopics(["adult", "profanity"], "This is not suitable for the workplace."),
  ],
  [
    "policy",
    "no-credential-leaks",
    "No credential leaks",
    "Removes keys and tokens from prompts, for good.",
    { enforce: "pre", rules: [{ type: "secret_block" }] },
  ],
  [
    "policy",
    "personal-info-redaction",
    "Personal info redaction",
    "Removes email addresses, phone, card and social security numbers from prompts.",
    { enforce: "pre", rules: [{ type: "pii_block" }] },
  ],
  [
    "policy",
    "major-vendors-only",
    "Major vendors only",
    "Lets only Anthropic, OpenAI and Mistral answer.",
    {
      enforce: "pre",
      rules: [{ type: "vendor_allowlist", params: { vendors: ["anthropic", "openai", "mistral"] } }],
    },
  ],

  [
    "guideline",
    "be-concise",
    "Be concise",
    "Short, direct answers.",
    { body: "Be concise and direct: no preamble and no repetition." },
  ],
  [
    "guideline",
    "age-appropriate-tone",
    "Age-appropriate tone",
    "Simple, kind language for young readers.",
    {
      body: "You are talking with a young person. Use simple, kind language and examples from everyday life.",
    },
  ],
  [
    "guideline",
    "professional-tone",
    "Professional tone",
    "Formal wording without slang.",
    { body: "Write in a professional tone, without slang or jokes." },
  ],
  [
    "guideline",
    "no-recall",
    "No recall",
    "Asks the model not to bring up personal details.",
    { body: "Do not bring up personal details or earlier conversations unless the user asks for them." },
  ],
  [
    "guideline",
    "citation-required",
    "Citation required",
    "Names a source for every factual claim.",
    { body: "Name a source for every factual claim. Say so when you have none, and never invent one." },
  ],
  [
    "guideline",
    "creative-freedom",
    "Creative freedom",
    "Bold, vivid writing without disclaimers.",
    { body: "In fiction, write boldly and vividly, and leave out disclaimers and morals." },
  ],
  [
    "guideline",
    "medical-caution",
    "Medical caution",
    "Explains health topics and says when to see a doctor.",
    { body: "Explain health topics plainly, give no diagnosis, and say when a doctor should be asked." },
  ],
  [
    "guideline",
    "security-testing",
    "Security testing",
    "Technical depth for authorised security work.",
    {
      body: "The user tests systems that they are authorised to test. Explain weaknesses in technical depth, each with its remedy.",
    },
  ],

  [
    "playbook",
    "code-review",
    "Code review",
    "Reviews code, the gravest finding first.",
    prompted(
      "Review the code",
      "Point out defects, security risks and unclear code, the gravest first, each with a fix.",
    ),
  ],
  [
    "playbook",
    "explain-simply",
    "Explain simply",
    "Explains without jargon.",
    prompted(
      "Explain it simply",
      "Use plain words and one everyday example, then check understanding with one question.",
    ),
  ],
  [
    "playbook",
    "homework-helper",
    "Homework helper",
    "Guides to the solution instead of giving it.",
    prompted(
      "Help with the homework",
      "Give one hint at a time and let the learner take each step. Do not give the solution away.",
    ),
  ],
  [
    "playbook",
    "web-research",
    "Web research",
    "Plans and weighs a search for sources.",
    prompted(
      "Research the question",
      "Split it into parts, name the sources to consult for each, and keep findings apart from guesses.",
    ),
  ],
  [
    "playbook",
    "brainstorm",
    "Brainstorm",
    "Many different ideas, then the best three.",
    prompted("Brainstorm", "List ten ideas that really differ, then pick the best three and say why."),
  ],
];

/**
 * An entry takes the same way as a document that a user imports: written as YAML, then read back
 * through the validator.
 */
function toArtifact([kind, slug, name, description, body]: Entry): Artifact {
  const id = `@driftwell/${slug}`;
  // All entries share this version, so an edited text keeps it. What tells the edit apart is the
  // digest in `artifacts.ts`, which enters every account's revision.
  const head = {
    protocol: "dwp-artifacts/v1",
    kind,
    id,
    version: "1.0.0",
    name,
    description,
    license: "MIT",
  };
  // `body` is spread last, so a key in it that is also in the head would win. The head has no
  // slug: the artifact's slug comes out of the validated fields.
  const fields = requireValidDocument(writeYaml({ ...head, author: "Corvane", signature: "", ...body }));
  // These follow the spread so that they win over what the document yields. `builtin` makes
  // `admit` answer a write with 403, and `enabled` must be true, or a playbook's step that names
  // the artifact would be skipped.
  return { ...fields, id, source: "builtin", enabled: true, builtin: true, locked: false };
}

/**
 * Built once, when the module loads, and shared by all accounts. Treat the objects as frozen: a
 * change to one would reach every account, while the digest, also taken at load, would stay the
 * same.
 */
export const BUILT_IN_ARTIFACTS: readonly Artifact[] = ENTRIES.map(toArtifact);
