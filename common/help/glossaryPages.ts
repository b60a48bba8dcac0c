/** One small static page for each address of the glossary: its terms, and what they mean in Corvane. */
import { GLOSSARY_TERMS } from "./glossary.ts";

/**
 * The title stands in the browser tab and in the page's main heading, and inCorvane becomes the
 * last section, below those of the terms. Both are plain text and are escaped on rendering.
 * helpSlug goes into the link to /app/help/ as it is, so it has to be a bare slug of letters,
 * digits and hyphens, and the tests check that an article has it.
 */
type Page = readonly [title: string, helpSlug: string, inCorvane: string];

/** By the last segment of the address. */
export const GLOSSARY_PAGES: Readonly<Record<string, Page>> = {
  "memory-retrieval": [
    "Memory retrieval",
    "settings-context",
    "Before a question in Smart mode goes to a model, Corvane looks through your memories, sources and readable conversations and adds the few pieces that fit. They are listed under the answer. Private and Incognito add none.",
  ],
  privacy: [
    "Personal information",
    "what-dw-redacts",
    "Corvane replaces what it recognises with placeholders before a prompt leaves, and puts the originals back into the answer. It works by patterns, so it can miss things: read the preview when it matters.",
  ],
  artifacts: [
    "Artifacts",
    "page-library",
    "Your artifacts lie in the Library. Each is a short YAML document that you can edit, switch on and off, and publish.",
  ],
  personas: [
    "Personas",
    "page-library",
    "One is active at a time, and its instructions go with each of your messages. Switch it in the composer or in the command palette.",
  ],
  context: [
    "Context",
    "settings-context",
    "All context counts towards the cost of a message. The Trace view of the inspector shows how much was added to each answer.",
  ],
  compression: [
    "Long conversations",
    "page-chat",
    "A model reads only so much at once. “Full context” in the Trace view sends all earlier messages with your next request.",
  ],
  vendors: [
    "AI vendors",
    "byok-setup",
    "Others call them providers. You bring a key for each vendor that you want to use. The vendor sees the prompts that go to its models and bills you for them.",
  ],
  p2p: [
    "Direct device connections",
    "tray-app",
    "Corvane Desktop pairs your devices over the local network and keeps their encrypted vaults in step. The web app does not take part in this.",
  ],
  mcp: [
    "Tool connections",
    "cli",
    "Corvane Desktop has an MCP server, through which other AI tools on your computer can search your history.",
  ],
  packages: [
    "Packages",
    "dwp-format",
    "A package is plain YAML, so you can read all of it before you install it.",
  ],
  policies: [
    "Policies",
    "policy-and-controls",
    "The service checks your policies before a prompt goes to a model. Unlike a guideline, a policy does not depend on the model doing as it is told.",
  ],
  streaming: [
    "Streaming",
    "page-chat",
    "Answers and notifications arrive this way. “Stop” ends the stream and the vendor's request with it.",
  ],
  retrieval: [
    "Search and retrieval",
    "page-history",
    "A search by keywords finds only the words that you type. The one by meaning also finds an English conversation that says “vehicle” when you look for a “car”.",
  ],
  embeddings: [
    "Embeddings",
    "page-history",
    "Corvane works them out itself from the words of a text. No vendor is asked for them.",
  ],
  tokens: [
    "Tokens",
    "your-analytics",
    "Vendors charge for the tokens that go in and for those that come out. Corvane records both for every call, and works out the cost from the vendor's list price.",
  ],
  prompts: [
    "Prompts",
    "getting-better-answers",
    "Corvane builds the prompt from your message, the earlier messages, your instructions and the memories that fit.",
  ],
  models: [
    "Language models",
    "picking-your-ais",
    "Models differ in skill, speed and price, and all of them can be wrong while sounding sure. Choose one in the composer, or leave the choice to Corvane.",
  ],
  dlp: [
    "Secret detection",
    "what-dw-redacts",
    "An administrator can set a profile that holds for every message that passes the service, also for one that is sent as written.",
  ],
  byok: [
    "Your own API keys",
    "byok-setup",
    "Add keys under Settings, “Models and connections”, “Model vendors”. Corvane itself charges nothing.",
  ],
  api: [
    "APIs",
    "api-webhooks",
    "The web app talks to its own service through an API too, and the service talks to the vendors.",
  ],
  sampling: [
    "Sampling",
    "page-chat",
    "Both are options of a model in the composer's model picker. Some models take neither; Corvane then says that the option was left out.",
  ],
  routing: [
    "Model selection",
    "picking-your-ais",
    "Corvane chooses among the models that it has a key for, by the kind of question, your preferences and your budget. The Trace view gives the reason for each choice.",
  ],
  eval: [
    "Several models for one question",
    "picking-your-ais",
    "These modes make several calls for one message and cost accordingly. Models that agree can still be wrong together.",
  ],
  guidelines: [
    "Guidelines",
    "dwp-format",
    "A guideline is added to the instructions that the model gets. Models mostly follow it; for a rule that must hold, write a policy.",
  ],
  billing: [
    "Revenue figures",
    "page-billing",
    "This service sells no subscriptions and takes no payments, so these figures are zero on the operator's dashboard.",
  ],
  hooks: [
    "Automatic steps",
    "how-it-works",
    "Every message passes the same steps: it is classified, checked against policies, given context, routed, answered, checked again and saved. The Trace view lists them.",
  ],
  strategies: [
    "Strategies",
    "picking-your-ais",
    "The command palette offers three: one model, several models whose answers are combined, and a debate between models.",
  ],
  coppa: [
    "Children's privacy",
    "family-controls",
    "A child under 13 gets a code on registering. The account opens only after a parent has given that code to the operator of the service.",
  ],
  budgets: [
    "Budgets",
    "page-billing",
    "The service checks your budgets before each call to a model. Days and months are counted in UTC.",
  ],
};

/**
 * Replaces each sign by its numeric character reference: a double quote has code 34 and becomes
 * &#34;. All signs are handled in one pass, so the ampersands that the replacements bring in are
 * not escaped a second time. The single quote stays as it is, which is enough for text and for
 * attributes in double quotes, but not for an attribute in single quotes.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/**
 * Escapes both arguments itself, so callers pass plain text. Text that was escaped before would
 * show its references to the reader, such as &#38; in place of an ampersand.
 */
const renderSection = (heading: string, text: string) =>
  `<section class="block stack"><h2 class="heading">${escapeHtml(heading)}</h2><p class="lead">${escapeHtml(text)}</p></section>`;

/**
 * Builds one whole page from two sources that meet in the path: the page's own text by the last
 * segment, and the glossary terms by the full address. renderGlossaryPages calls it once for each
 * term, so the retrieval page is built three times with the same result, and the Map keeps one
 * copy under that address. The stylesheet addresses are written into the links unchanged and in
 * the given order, which decides which rule wins between equal ones.
 */
function renderPage(path: string, stylesheets: readonly string[]): string {
  // For /docs/concepts/retrieval the last slash is at index 14, so the slice from 15 gives
  // "retrieval". The part before it plays no role here: /docs/legal/coppa finds its text under
  // "coppa" in the same table, so a last segment has to be unique across both folders.
  const page = GLOSSARY_PAGES[path.slice(path.lastIndexOf("/") + 1)];
  // The type of the table promises a page for any string, so a missing one shows only in this
  // check. The error ends the whole rendering and no Map is returned, which keeps a "Learn more"
  // link without a page from going unnoticed.
  if (!page) throw new Error(`The glossary links to ${path}, which has no page.`);
  const [title, helpSlug, inCorvane] = page;
  // The filter keeps the order of GLOSSARY_TERMS, so the sampling page explains top-p before
  // temperature. The list has at least one term here, because renderGlossaryPages takes its paths
  // from the terms themselves.
  const terms = Object.values(GLOSSARY_TERMS).filter(({ learnMore }) => learnMore === path);
  // The doctype follows the backtick directly so that the page begins with it. The theme script
  // has neither async nor defer and stands before the main element, so it runs before the browser
  // parses the content below it. An empty list of stylesheets merely leaves a blank line in the
  // head.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)} — Corvane</title>
<link rel="icon" href="/favicon.svg">
${stylesheets.map((href) => `<link rel="stylesheet" href="${href}">`).join("\n")}
</head>
<body>
<script src="/theme-init.js"></script>
<main class="page shared">
<header class="page-head"><p class="note">Corvane glossary</p><h1 class="title">${escapeHtml(title)}</h1></header>
${terms.map(({ label, short }) => renderSection(label, short)).join("\n")}
${renderSection("In Corvane", inCorvane)}
<p class="block"><a href="/app/help/${helpSlug}">Read more in Help →</a></p>
</main>
</body>
</html>
`;
}

/** The HTML of every page, by its path. */
export const renderGlossaryPages = (stylesheets: readonly string[]): Map<string, string> =>
  new Map(
    Object.values(GLOSSARY_TERMS).map(({ learnMore }) => [learnMore, renderPage(learnMore, stylesheets)]),
  );
