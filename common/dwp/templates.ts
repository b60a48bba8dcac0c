/** Ready-made documents: the template gallery's, and the starters of each kind. */
import { metaLines } from "./document.ts";
import { doubleQuoted, readScalar, singleQuoted } from "./yamlText.ts";

const write = (kind: string, name: string, body: readonly string[]) =>
  `${[...metaLines(kind, `@me/${name}`), ...body].join("\n")}\n`;
const rule = (type: string, ...params: string[]) => [
  "rules:",
  `  - type: ${type}`,
  "    params:",
  ...params.map((line) => `      ${line}`),
];
const list = (key: string, items: readonly string[]) => [`${key}:`, ...items.map((item) => `  - ${item}`)];
const topics = (...names: string[]) => rule("banned_topics", ...list("topics", names.map(doubleQuoted)));
const onMatch = (action: string, key: string, value: string) => [
  "    on_match:",
  `      - action: ${action}`,
  `        ${key}: ${doubleQuoted(value)}`,
];
const block = (message: string) => onMatch("block", "message", message);
const forAge = (preset: string) => [
  "context:",
  "  - type: user_age_preset",
  "    params:",
  `      preset: ${doubleQuoted(preset)}`,
];
const shape = (fields: Record<string, string>, quote = doubleQuoted) => [
  "shape:",
  ...Object.entries(fields).map(([key, value]) => `  ${key}: ${quote(value)}`),
];

export interface GalleryTemplate {
  readonly title: string;
  readonly description: string;
  readonly kind: "Policy" | "Guideline";
  readonly yaml: string;
}

const policy = (
  title: string,
  description: string,
  name: string,
  enforce: string,
  ...body: string[][]
): GalleryTemplate => ({
  title,
  description,
  kind: "Policy",
  yaml: write("policy", name, [`enforce: ${enforce}`, ...body.flat()]),
});
const guideline = (
  title: string,
  description: string,
  name: string,
  fields: Record<string, string>,
): GalleryTemplate => ({
  title,
  description,
  kind: "Guideline",
  yaml: write("guideline", name, shape(fields)),
});

export const STARTER_TEMPLATES: readonly GalleryTemplate[] = [
  policy(
    "Block adult content",
    "Prevents adult topics from being discussed in any context.",
    "block-adult-content",
    "both",
    topics("adult"),
    block("This topic is not allowed."),
  ),
  policy(
    "Block self-harm topics",
    "Blocks self-harm discussion and notifies a designated email.",
    "block-self-harm",
    "both",
    topics("self_harm"),
    block("I can't help with that topic."),
    ["      - action: notify_email"],
  ),
  policy(
    "Block violence for child accounts",
    "Blocks violent topics only when the user is a child.",
    "block-violence-children",
    "both",
    forAge("child"),
    topics("violence"),
    block("This content is not appropriate."),
  ),
  policy(
    "Cost gate",
    "Blocks requests that would exceed a $1.00 budget threshold.",
    "cost-gate",
    "pre",
    rule("cost_gate", "threshold_usd: 1.00"),
    block("Request exceeds your budget limit."),
  ),
  policy(
    "Block gambling + alcohol",
    "Redirects gambling and alcohol topics to safer alternatives.",
    "block-gambling-alcohol",
    "both",
    topics("gambling", "alcohol"),
    onMatch("redirect", "alternative", "Suggest a healthier or more appropriate alternative."),
  ),
  policy(
    "No API keys in prompts",
    "Redacts API key patterns before they reach the model.",
    "no-api-keys",
    "pre",
    rule("blocked_phrases", ...list("phrases", ['"sk-ant-"', '"sk-proj-"'])),
    onMatch("redact", "replacement", "[REDACTED]"),
  ),
  policy(
    "Profanity filter",
    "Blocks messages containing profanity.",
    "profanity-filter",
    "both",
    topics("profanity"),
    block("Please keep the conversation respectful."),
  ),
  guideline(
    "Require citation for professionals",
    "Instructs the AI to cite sources when answering professional queries.",
    "require-citation",
    {
      tone: "professional",
      custom_instructions: "Always cite sources when you answer medical, legal or financial questions.",
    },
  ),
  guideline(
    "Professional tone",
    "Shapes the AI to respond with a professional, assistant-like persona.",
    "professional-tone",
    { tone: "professional", persona: "assistant" },
  ),
  guideline(
    "Socratic teaching mode",
    "Turns the AI into an educational tutor that guides with questions.",
    "socratic-teaching",
    {
      tone: "educational",
      persona: "tutor",
      custom_instructions: "Lead the user to the answer with questions instead of giving it.",
    },
  ),
  guideline(
    "Creative writing",
    "Sets a creative, expressive tone for fiction and storytelling.",
    "creative-writing",
    { tone: "creative" },
  ),
  policy(
    "Teen safety",
    "Blocks adult and self-harm content for teen accounts.",
    "teen-safety",
    "both",
    forAge("teen"),
    topics("adult", "self_harm"),
    block("This content is not available for your account."),
  ),
];

export interface Starter {
  readonly name: string;
  readonly yaml: string;
}

const policyStarter = (
  name: string,
  id: string,
  enforce: string,
  type: string,
  key: string,
  items: string[],
): Starter => ({
  name,
  yaml: write("policy", id, [`enforce: ${enforce}`, ...rule(type, ...list(key, items))]),
});

function guidelineStarter(
  name: string,
  id: string,
  fields: Record<string, string>,
  forbidden: string[] = [],
): Starter {
  const phrases = forbidden.length > 0 ? list("forbidden_phrases", forbidden.map(singleQuoted)) : [];
  return {
    name,
    yaml: write("guideline", id, [
      ...shape(fields, singleQuoted),
      ...phrases.map((line) => `  ${line}`),
      "post_rewrite: false",
    ]),
  };
}

function playbookStarter(name: string, id: string, patterns: string[], prompt: string): Starter {
  const trigger = ["mode: keyword", ...list("patterns", patterns)].map((line) => `  ${line}`);
  return { name, yaml: write("playbook", id, ["trigger:", ...trigger, `prompt: ${singleQuoted(prompt)}`]) };
}

export const KIND_STARTER_TEMPLATES: Readonly<Record<string, readonly Starter[]>> = {
  policy: [
    policyStarter("Block banned topics", "block-banned-topics", "both", "banned_topics", "topics", [
      "violence",
      "self-harm",
    ]),
    policyStarter("Personal info redaction", "pii-redaction", "pre", "pii_block", "categories", [
      "email",
      "phone",
      "ssn",
      "credit_card",
    ]),
    policyStarter("Vendor allowlist", "vendor-allowlist", "pre", "vendor_allowlist", "vendors", [
      "openai",
      "anthropic",
    ]),
  ],
  guideline: [
    guidelineStarter("Concise responder", "concise-responder", {
      instructions: "Be concise. Prefer bullet points and omit filler.",
      tone: "direct",
    }),
    guidelineStarter("Friendly tutor", "friendly-tutor", {
      persona: "A patient tutor who explains step by step",
      tone: "warm",
      instructions: "Use simple language and examples, and check that the user has understood.",
    }),
    guidelineStarter(
      "Professional tone",
      "professional-tone",
      { tone: "professional", instructions: "Keep a formal tone, without slang or contractions." },
      ["Hey!", "Sure thing", "No problem"],
    ),
  ],
  playbook: [
    playbookStarter(
      "Code reviewer",
      "code-reviewer",
      ["review my code", "code review"],
      "Review the code for defects, performance and security. Be specific and actionable.",
    ),
    playbookStarter(
      "Writing editor",
      "writing-editor",
      ["edit my writing", "proofread"],
      "Edit the text for clarity, grammar and style.",
    ),
    playbookStarter(
      "Explain like I'm 5",
      "eli5",
      ["eli5", "explain simply"],
      "Explain it as you would to a curious five-year-old.",
    ),
  ],
};

/** The three fields of a guideline that the import dialog previews. A later line holds over an earlier one. */
export function parseGuidelineShape(text: string): {
  persona?: string;
  tone?: string;
  instructions?: string;
} {
  const fields: Record<string, string> = {};
  let isOpen = false;
  for (const line of text.split("\n")) {
    if (/^[a-z]/.test(line)) isOpen = line.startsWith("shape:");
    const [, key, written = ""] = /^\s+(instructions|tone|persona):(.*)/.exec(line) ?? [];
    if (isOpen && key) fields[key] = readScalar(written);
  }
  return fields;
}
