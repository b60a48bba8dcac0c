/** What each item of the built-in catalogue installs. */
import type { TemplateItem } from "#common/api/marketplace.ts";
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";
import { isInstallable } from "#common/catalogue/kinds.ts";
import { PLAIN_TEXTS } from "#common/catalogue/plainTexts.ts";
import { type ArtifactKind, defaultForm, formToArtifactBody } from "#common/dwp/artifactForm.ts";
import { writeDocument } from "./documents.ts";
import { BUILT_IN_AUTHOR, type Listing } from "./listing.ts";

/** Also the policies that no check of a text could enforce: these install as guidelines, and say so. */
const GUIDELINES: Record<string, string> = {
  "guideline-be-concise": "Give the answer first. Leave out preambles, repetition and closing summaries.",
  "guideline-cite-sources":
    "Name a source for each factual claim. Where you have none, say so, and never invent one.",
  "guideline-code-review-mode":
    "Read any code as a reviewer: name defects and risks first, the gravest on top, each with a fix.",
  "guideline-use-headers-and-bullets":
    "Break an answer of more than three paragraphs into sections with headings, and use bullet lists.",
  "guideline-default-to-last-used-language":
    "Answer in the language of the user's latest message, unless asked for another.",
  "policy-structured-output":
    "Structure every answer with headings, lists or tables. Give data as valid JSON.",
  "policy-no-deception":
    "Write nothing that is meant to mislead: no false claims, fake reviews or impersonation.",
  "policy-financial-disclaimer":
    "End any remark on investments, taxes or loans by saying that it is general information, not financial advice.",
  "rule-no-sql-injection":
    "In all SQL, bind values as parameters. Never build a query from input by joining texts.",
  "rule-https-only":
    "In code and examples, use https:// for every external address, and never turn off certificate checks.",
  "rule-socratic-method": "Teach by asking one guiding question at a time. Do not give the solution away.",
};

const block = (type: string, params: object, message: string) => ({
  type,
  params,
  on_match: [{ action: "block", message }],
});
const persona = (tone: string, sample_greeting: string, instructions: string) => ({
  tone,
  sample_greeting,
  instructions,
});
const startsAt = (keyword: string) => ({ trigger: { mode: "keyword", patterns: [keyword] } });
const steps = (keyword: string, ...prompts: string[]) => ({
  ...startsAt(keyword),
  body: { steps: prompts.map((prompt) => ({ prompt })) },
});
const theme = (mode: string, accent_color: string, density = "normal") => ({ mode, accent_color, density });

const BODIES: Record<string, object> = {
  "policy-block-pii": {
    enforce: "pre",
    rules: [block("pii_block", {}, "This message holds personal details, so it was not sent.")],
  },
  "policy-no-profanity": {
    enforce: "both",
    rules: [block("banned_topics", { topics: ["profanity"] }, "This holds profanity.")],
  },
  "rule-no-hardcoded-secrets": { enforce: "both", rules: [{ type: "secret_block" }] },
  "rule-family-safe": {
    enforce: "both",
    rules: [
      block(
        "banned_topics",
        { topics: ["adult", "violence", "drugs", "gambling", "profanity"] },
        "This is not a topic for the whole family.",
      ),
    ],
  },

  "persona-aria": persona(
    "warm",
    "What are we writing today?",
    "You are an editor. Tighten the user's writing, keep their voice, and give the reason for each larger change.",
  ),
  "persona-sage": persona(
    "patient",
    "What would you like to understand?",
    "You are a teacher. Explain in small steps, give an example for each, and check that the user follows.",
  ),
  "persona-felix": persona(
    "cheerful",
    "How can I help your family today?",
    "You help with family life. Use simple words, give practical ideas, and send medical questions to a doctor.",
  ),
  "persona-quellen": persona(
    "precise",
    "What shall we look into?",
    "You analyse contracts and figures. Keep facts apart from assumptions, show your sums, and say when a professional is needed.",
  ),
  "persona-iris": persona(
    "direct",
    "What are we building?",
    "You are a senior engineer. Prefer small, tested changes, and name the trade-offs of each.",
  ),

  "playbook-research-draft-factcheck": steps(
    "fact-check",
    "List what is known, with sources.",
    "Write a draft from that list alone.",
    "Check each claim of the draft, and mark what you cannot verify.",
  ),
  "playbook-code-review": steps(
    "review this code",
    "Say what the code does.",
    "List defects and security risks, the gravest first, each with a fix.",
    "Name the tests that are missing.",
  ),
  "playbook-customer-support-escalation": steps(
    "escalate this",
    "Sum up the problem, its impact and what was tried.",
    "Rate its urgency and say who should take it.",
    "Draft a reply that tells the customer what happens next.",
  ),
  "playbook-daily-standup-digest": steps(
    "standup",
    "Sort the user's notes into done, next and blocked.",
    "Write at most three short lines for each.",
  ),
  "playbook-job-interview-prep": steps(
    "interview prep",
    "Ask for the role, if it is not known.",
    "Ask one likely interview question at a time.",
    "After each answer, say what was strong and what to improve.",
  ),
  "b2b-prospect-research-council": steps(
    "prospect research",
    "As an analyst, sum up what is known of the company.",
    "As its buyer, name needs and objections.",
    "As a sceptic, mark what is unverified, then recommend an approach.",
  ),
  "outbound-sequence-critic-pipeline": steps(
    "outbound sequence",
    "Draft three short emails.",
    "Criticise them as a busy recipient would.",
    "Revise them, and keep only claims that can be backed.",
  ),
  "competitive-intelligence-matrix": steps(
    "competitive matrix",
    "Choose the criteria that matter to buyers.",
    "Compare the competitors in one table, and mark what is unverified.",
    "Name the gaps that the user could fill.",
  ),

  "prompt-explain-like-im-five": startsAt("eli5"),
  "prompt-rubber-duck-debug": startsAt("rubber duck"),
  "prompt-weekly-reflection": startsAt("weekly reflection"),
  "prompt-rewrite-for-audience": startsAt("rewrite for"),
  "prompt-decision-framework": startsAt("help me decide"),

  "theme-focus-light": theme("light", "#2563eb"),
  "theme-command-dark": theme("dark", "#22c55e"),
  "theme-high-contrast": theme("dark", "#ffff00"),
  "theme-review-compact": theme("light", "#7c3aed", "compact"),
  "theme-warm-neutral": theme("light", "#b45309"),

  "trace-chat-orchestrate-template": { command: "chat.orchestrate" },
  "trace-tool-call-template": { command: "tool.call" },
  "trace-marketplace-install-template": { command: "marketplace.install" },
  "trace-private-mode-template": { command: "chat.orchestrate", privacy_mode: "private" },
  "trace-reasoning-template": { command: "chat.reason" },
};

const FILL_IN =
  "Treat the user's message as this request. Take what stands in square brackets from it, and ask for what is missing.";

function bodyOf({
  slug,
  kind,
  name,
  content_template,
  pattern,
  replacement,
  url,
  constituent_slugs,
}: TemplateItem): unknown {
  const body = BODIES[slug];
  if (kind === "pack") return { constituent_slugs };
  if (kind === "playbook")
    return { ...body, ...(content_template && { prompt: `${FILL_IN}\n${content_template}` }) };
  if (kind === "policy" || kind === "persona") return body;
  const fields = {
    name,
    content: content_template ?? "",
    pattern: pattern ?? "",
    replacement: replacement ?? "",
    url: url ?? "",
  };
  return formToArtifactBody(kind as ArtifactKind, {
    ...defaultForm(kind as ArtifactKind),
    ...fields,
    ...body,
  });
}

function toListing(item: TemplateItem): Listing {
  const { slug, kind, name, description, tags, version = "1.0.0", audience = [], constituent_slugs } = item;
  const head = { slug, kind, version, name, description };
  const guideline = GUIDELINES[slug];
  const body = guideline ?? PLAIN_TEXTS[slug] ?? (isInstallable(kind) ? bodyOf(item) : {});
  return {
    ...head,
    tags,
    audience,
    body,
    categories: [],
    author: BUILT_IN_AUTHOR,
    isListed: true,
    isVerified: true,
    yaml: isInstallable(kind) ? writeDocument(guideline ? { ...head, kind: "guideline" } : head, body) : "",
    ...(kind === "pack" && { members: constituent_slugs ?? [] }),
  };
}

export const BUILT_IN_LISTINGS: readonly Listing[] = BUILTIN_CATALOGUE.map(toListing);
