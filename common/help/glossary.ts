/** Technical words in plain language, for the tooltips and for the pages behind their "Learn more". */

export interface GlossaryEntry {
  /**
   * Heading of the term's section on its glossary page. Several terms can share a page, and there
   * the label tells their sections apart: /docs/concepts/retrieval shows "Keyword search",
   * "Meaning-based search" and "Number of results" one below the other. The term's key in
   * GLOSSARY_TERMS is not printed on the page, so the label has to make sense without it.
   */
  label: string;
  /**
   * Plain text, neither HTML nor markdown. The page escapes it before putting it into a paragraph,
   * so a tag or an asterisk written here would show up as typed, while quotes like those in the
   * guideline entry need no care. On the page it stands above the "In Corvane" section, whose text
   * is kept in GLOSSARY_PAGES, so a change in how the product behaves may have to be written in
   * both places.
   */
  short: string;
  /**
   * Full path of the term's page. renderGlossaryPages uses it as the key of the finished page, the
   * whole path decides which terms share a page, and its last segment picks the page's text from
   * GLOSSARY_PAGES. Two terms therefore have to spell it exactly alike to meet on one page. A
   * slash at the end would leave an empty last segment, for which there is no page, and rendering
   * would throw.
   */
  learnMore: string;
}

/**
 * Builds an entry whose page lies under /docs/concepts/. The first argument is a key of
 * GLOSSARY_PAGES and not the term's own key: bm25 passes "retrieval" and gets
 * /docs/concepts/retrieval. All three parameters are plain strings, so the compiler notices
 * neither a misspelt page, which fails only when the pages are rendered, nor a label and a short
 * text in the wrong order.
 */
const concept = (page: string, label: string, short: string): GlossaryEntry => ({
  label,
  short,
  learnMore: `/docs/concepts/${page}`,
});

/**
 * A new term needs a page in GLOSSARY_PAGES under the last segment of its address, or rendering
 * throws. Taking away the last term of a page leaves that page without an address, and the test
 * that compares the counts fails. Terms on a shared page appear in the order they have here, so
 * mrr comes before churn on the billing page. The coppa entry is written out because its address
 * lies under /docs/legal/, which concept cannot produce. With satisfies, the entries are checked
 * while the type keeps the exact keys.
 */
export const GLOSSARY_TERMS = {
  rag: concept(
    "memory-retrieval",
    "Smart memory retrieval",
    "Pulls relevant pieces from your past conversations into the current prompt, so the AI has useful context without you repeating yourself.",
  ),
  pii: concept(
    "privacy",
    "Personal information",
    "Things like names, emails, addresses, and phone numbers — anything that can identify you. Corvane can detect and hide this before it reaches an AI model.",
  ),
  artifact: concept(
    "artifacts",
    "Artifact",
    "A single, reusable piece of AI behaviour — like a persona, a memory, or a rule. Artifacts combine to form more complex AI setups.",
  ),
  persona: concept(
    "personas",
    "Persona",
    "A saved set of instructions that shapes how the AI responds — its tone, role, and focus. Switch personas to change how the AI behaves across conversations.",
  ),
  context: concept(
    "context",
    "Conversation background",
    "The information the AI can see when answering your message — previous turns, memories, documents you've attached, and system instructions.",
  ),
  compression: concept(
    "compression",
    "Conversation shrinking",
    "When your conversation history gets too long, Corvane leaves out older parts to keep costs down. It does not summarise them.",
  ),
  vendor: concept(
    "vendors",
    "AI vendor",
    "The company that runs the AI model — for example OpenAI (ChatGPT), Anthropic (Claude), or Google (Gemini). Others say “provider”. You can connect multiple vendors.",
  ),
  p2p: concept(
    "p2p",
    "Direct device connection",
    "A way for two devices to talk directly to each other without going through a central server, keeping your data private.",
  ),
  mcp: concept(
    "mcp",
    "Tool connection protocol",
    "A standard way for AI models to use external tools — like searching the web, reading files, or running code — without custom integrations.",
  ),
  dwp: concept(
    "packages",
    "Corvane package",
    "A bundle you can import or export containing personas, memory rules, and settings. Share them with others or back them up.",
  ),
  tesk: concept(
    "policies",
    "AI behaviour policy",
    "A structured set of rules that controls what the AI can and cannot do — like blocking certain topics or requiring a specific tone.",
  ),
  sse: concept(
    "streaming",
    "Live streaming connection",
    "A technique that lets the server send updates to your browser as they happen, used to stream AI responses word-by-word.",
  ),
  bm25: concept(
    "retrieval",
    "Keyword search",
    "A classic search method that finds documents by matching exact words. Often combined with semantic search for better results.",
  ),
  "semantic-search": concept(
    "retrieval",
    "Meaning-based search",
    "Finds content based on what you mean, not just the exact words you typed. Texts in other languages than English are found by their words.",
  ),
  embedding: concept(
    "embeddings",
    "Text fingerprint",
    "A compact numerical representation of text that captures its meaning. Used to find similar content in your memory store.",
  ),
  token: concept(
    "tokens",
    "Text unit",
    "The basic unit AI models read. Roughly 4 characters or ¾ of a word. Token counts determine cost and how much the AI can read at once.",
  ),
  prompt: concept(
    "prompts",
    "AI instruction",
    "The text sent to an AI model telling it what to do. Your message, plus any background context, forms the prompt.",
  ),
  llm: concept(
    "models",
    "AI language model",
    "The core technology behind AI assistants — a large neural network trained to understand and generate text.",
  ),
  dlp: concept(
    "dlp",
    "Secret detection",
    "Automatically finds and replaces sensitive data — like API keys, passwords, or credentials — before it reaches an AI model.",
  ),
  byok: concept(
    "byok",
    "Use your own API key",
    "Connect Corvane directly to your own AI vendor account so charges go to your account instead of through Corvane.",
  ),
  api: concept(
    "api",
    "Programmer interface",
    "A way for software to talk to other software. When Corvane connects to an AI vendor, it uses that vendor's API.",
  ),
  "top-k": concept(
    "retrieval",
    "Number of results",
    "How many relevant pieces of memory or context to pull in. Higher numbers give more background but use more tokens.",
  ),
  "top-p": concept(
    "sampling",
    "Response variety",
    "Controls how predictable the AI's word choices are. Lower values are more focused; higher values are more varied.",
  ),
  temperature: concept(
    "sampling",
    "Creativity level",
    "Controls how random the AI's responses are. 0 is very focused and deterministic; 2 is very creative and unpredictable.",
  ),
  routing: concept(
    "routing",
    "Model selection",
    "How Corvane decides which AI model to use for your request — automatically picking the best option or following your rules.",
  ),
  "eval-mode": concept(
    "eval",
    "Quality check mode",
    "Runs your request through multiple AI models and compares their answers to produce a more reliable result.",
  ),
  guideline: concept(
    "guidelines",
    "Behaviour rule",
    'A persistent instruction that shapes how the AI responds — like "always be concise" or "respond in Spanish".',
  ),
  policy: concept(
    "policies",
    "Safety rule",
    "A rule that controls what the AI is allowed to do or say — for example blocking harmful content or requiring data redaction.",
  ),
  mrr: concept(
    "billing",
    "Monthly Recurring Revenue",
    "The predictable revenue the business earns each month from active subscriptions. MRR grows when new subscribers join and shrinks when they cancel.",
  ),
  churn: concept(
    "billing",
    "Subscriber churn",
    "The rate at which paying subscribers cancel. High churn means the product is losing customers faster than it gains them.",
  ),
  "voluntary-churn": concept(
    "billing",
    "Voluntary churn",
    "Cancellations initiated by the subscriber — they chose to leave.",
  ),
  "involuntary-churn": concept(
    "billing",
    "Involuntary churn",
    "Cancellations caused by failed payments or expired cards, not a deliberate choice by the subscriber.",
  ),
  hook: concept(
    "hooks",
    "Automatic step",
    "A process that runs automatically before or after an AI response — like detecting personal information or logging activity.",
  ),
  strategy: concept(
    "strategies",
    "Routing plan",
    "A saved set of rules for choosing which AI model to use, when to search the web, and how to handle errors.",
  ),
  coppa: {
    label: "Children's privacy law",
    short:
      "A US law (Children's Online Privacy Protection Act) that restricts collecting data from children under 13.",
    learnMore: "/docs/legal/coppa",
  },
  "budget-scope": concept(
    "budgets",
    "Budget period",
    "How often the budget resets — daily, weekly, or monthly. A cycle is the calendar month too.",
  ),
  "budget-metric": concept(
    "budgets",
    "What to measure",
    "Whether the budget tracks token usage, cost in USD, or both at once.",
  ),
  "budget-warn": concept(
    "budgets",
    "Warning threshold",
    "The usage percentage that triggers an in-app alert. You're notified but can keep going.",
  ),
  "budget-hard": concept(
    "budgets",
    "Hard cap",
    "The usage percentage that blocks further AI requests until the budget resets or you raise it.",
  ),
} satisfies Record<string, GlossaryEntry>;
