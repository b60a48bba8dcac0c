/** What each item of the built-in catalogue installs. */
import type { TemplateItem } from "#common/api/marketplace.ts";
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";
import { INSTRUCTION_TEXTS } from "#common/catalogue/instructionTexts.ts";
import { PLAIN_TEXTS } from "#common/catalogue/plainTexts.ts";
import {
  type ArtifactForm,
  defaultForm,
  formToArtifactBody,
  isArtifactKind,
} from "#common/dwp/artifactForm.ts";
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

/**
 * Builds a policy rule that blocks with its own message when it matches. `params` goes in as
 * given, so a rule without settings, such as "pii_block", passes {}. Rules that need no message
 * are written out in BODIES instead.
 */
const block = (type: string, params: object, message: string) => ({
  type,
  params,
  on_match: [{ action: "block", message }],
});
/**
 * All three arguments are strings, so two of them swapped would still compile: tone first, then
 * greeting, then instructions. The result is the whole body, since bodyOf hands a persona on
 * without any form defaults.
 */
const persona = (tone: string, sample_greeting: string, instructions: string) => ({
  tone,
  sample_greeting,
  instructions,
});
/**
 * One keyword becomes a list of one: startsAt("eli5") gives { trigger: { mode: "keyword",
 * patterns: ["eli5"] } }. An entry made of this alone holds no text; for a playbook bodyOf adds
 * the prompt from the item's template.
 */
const startsAt = (keyword: string) => ({ trigger: { mode: "keyword", patterns: [keyword] } });
/**
 * The first argument is the keyword, and the rest become the steps in the order given. The
 * stand-up digest thus starts at "standup" and has two steps.
 */
const steps = (keyword: string, ...prompts: string[]) => ({
  ...startsAt(keyword),
  body: { steps: prompts.map((prompt) => ({ prompt })) },
});
/**
 * The cron text has five fields, minutes first: "0 8 * * 1-5" is 08:00 from Monday to Friday, and
 * "0 3 * * *" is 03:00 each day. The cost limit is shared, so a change here changes it for each
 * routine below.
 */
const routine = (cron: string, inputs: readonly object[], prompt: string) => ({
  schedule: { cron },
  inputs,
  prompt,
  constraints: { max_total_cost_cents: 25 },
});
/**
 * `more` is spread last, so its density replaces "normal", as "compact" does for the review theme.
 * Without tokens in `more` the key is absent, which bodyOf relies on to leave it out of the
 * result.
 */
const theme = (mode: string, accent_color: string, more: { density?: string; tokens?: object } = {}) => ({
  mode,
  accent_color,
  density: "normal",
  ...more,
});

/**
 * Keyed by the item's slug, and read only when none of the three tables of texts has that slug. A
 * mistyped key still compiles, but its entry is never found, and the item is then built without
 * it.
 */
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
  "theme-high-contrast": theme("dark", "#ffff00", {
    tokens: {
      "--bg": "#000000",
      "--surface": "#000000",
      "--surface-2": "#1a1a1a",
      "--border": "#ffffff",
      "--text": "#ffffff",
      "--muted": "#e0e0e0",
    },
  }),
  "theme-review-compact": theme("light", "#7c3aed", { density: "compact" }),
  "theme-warm-neutral": theme("light", "#b45309", {
    tokens: {
      "--bg": "#faf6ee",
      "--surface": "#fffdf8",
      "--surface-2": "#f3ecdf",
      "--border": "#e0d6c3",
      "--text": "#2b2419",
      "--muted": "#6b5f4c",
    },
  }),

  "verifier-json-ast-syntax-guard": { enforce: "post", rules: [{ type: "json_check" }] },
  "cache-anchor-static-prefix-pin": { enforce: "pre", rules: [{ type: "instruction_cache" }] },

  "routine-morning-pr-security-brief": routine(
    "0 8 * * 1-5",
    [
      { type: "web", url: "https://github.com/[OWNER]/[REPOSITORY]/pulls" },
      { type: "web", url: "https://github.com/[OWNER]/[REPOSITORY]/security/advisories" },
    ],
    `Write a morning brief on the repository [OWNER]/[REPOSITORY] from these two pages.

First the security advisories that are new or still open, each with its severity and what to do. Then at most seven open pull requests, those first that wait longest or touch security, each with its number and one line on what it needs. Say so where a page could not be read or lists nothing.`,
  ),
  "routine-weekly-finops-cost-digest": routine(
    "0 8 * * 1",
    [
      { type: "spending", days: 7 },
      { type: "spending", days: 28 },
    ],
    `Compare the last 7 days of spending on models with a quarter of the last 28 days.

Give the week's total and the change against a usual week. Then name at most three things that stand out, such as a model or a purpose that cost much more than usual, each with its figures. End with the one change that would save most without a worse result. Invent no reason that the figures do not show.`,
  ),
  "routine-memory-hygiene-consolidator": routine(
    "0 3 * * *",
    [{ type: "memory", query: "[SUBJECT]" }],
    `These are memories about [SUBJECT]. List those that repeat each other, contradict each other or seem out of date, and say for each which one to keep and why. Quote their first words, so that they can be found under Memory. If all are fine, answer "Nothing to clear up."`,
  ),
};

/**
 * Put before a playbook's template. Nothing in bodyOf replaces the square brackets of a template,
 * so the model is told to fill them from the user's message.
 */
const FILL_IN =
  "Treat the user's message as this request. Take what stands in square brackets from it, and ask for what is missing.";

/**
 * Builds the body of an item that has no ready text. Packs and playbooks are settled first, then
 * the kinds whose entry in BODIES is already in its final shape; what remains goes through the
 * artifact form, which supplies the defaults.
 */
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
  // Undefined for a slug without an entry. The spreads below take that as nothing to add, but the
  // plain return for policies and personas passes it on, so these two kinds need an entry.
  const body = BODIES[slug];
  if (kind === "pack") return { constituent_slugs };
  // An absent or empty template spreads to nothing, so a playbook made by `steps` keeps just its
  // trigger and steps. With a template the prompt is FILL_IN, a line break and the template,
  // beside whatever the entry holds.
  if (kind === "playbook")
    return { ...body, ...(content_template && { prompt: `${FILL_IN}\n${content_template}` }) };
  // Policies and personas are written in BODIES as they are stored, so they skip the form. Past
  // this line `kind` is narrowed to one that defaultForm accepts.
  if (!isArtifactKind(kind) || kind === "policy" || kind === "persona") return body;
  // A missing value becomes "" because a spread of undefined would still overwrite the form's
  // default, and leave undefined where the form holds text.
  const fields = {
    name,
    content: content_template ?? "",
    pattern: pattern ?? "",
    replacement: replacement ?? "",
    url: url ?? "",
  };
  // Later spreads win: the form's defaults, then the item's fields, then the entry in BODIES.
  // "theme-focus-light" thus takes its name from the item, but mode, accent colour and density
  // from its entry. `tokens` is taken out first, as it is no field of the form; the cast only adds
  // it to the type.
  const { tokens, ...form } = { ...defaultForm(kind), ...fields, ...body } as ArtifactForm & {
    tokens?: object;
  };
  // The tokens go back in after the conversion, unchanged, and only where the entry had them:
  // "theme-high-contrast" keeps its six, while "theme-focus-light" gets no `tokens` key.
  return { ...formToArtifactBody(kind, form), ...(tokens && { tokens }) };
}

/**
 * Turns a catalogue item into a listing with its finished YAML, so that nothing has to be written
 * when somebody installs it.
 */
function toListing(item: TemplateItem): Listing {
  const { slug, kind, name, description, tags, version = "1.0.0", audience = [], constituent_slugs } = item;
  const head = { slug, kind, version, name, description };
  const guideline = GUIDELINES[slug];
  // The first table that has the slug wins, and bodyOf runs only when none has. `??` passes over
  // missing entries alone: an empty text would end the search and become the body.
  const body = guideline ?? PLAIN_TEXTS[slug] ?? INSTRUCTION_TEXTS[slug] ?? bodyOf(item);
  // For a slug in GUIDELINES the listing keeps the item's own kind, while its YAML is written as a
  // guideline. writeDocument then puts the text under the key `body`, where a guideline has it.
  // `members` exists on packs only, as an empty list if the item names none.
  return {
    ...head,
    tags,
    audience,
    body,
    categories: [],
    author: BUILT_IN_AUTHOR,
    isListed: true,
    isVerified: true,
    yaml: writeDocument(guideline ? { ...head, kind: "guideline" } : head, body),
    ...(kind === "pack" && { members: constituent_slugs ?? [] }),
  };
}

/**
 * Runs once, when the module is loaded, so it must stand below the tables that toListing reads. An
 * item whose document cannot be written makes the import itself fail.
 */
export const BUILT_IN_LISTINGS: readonly Listing[] = BUILTIN_CATALOGUE.map(toListing);
