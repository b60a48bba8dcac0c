/** The help centre's table of contents. An article may stand in two categories. */

export interface HelpArticleRef {
  /**
   * Also the last segment of the article's address, as in /app/help/byok-setup. The glossary pages
   * name articles by it, so renaming "what-dw-redacts" here means changing the two glossary pages
   * that point there as well.
   */
  slug: string;
  title: string;
}

export interface HelpCategory {
  id: string;
  title: string;
  articles: readonly HelpArticleRef[];
}

/**
 * Takes the articles as an object from slug to title and lists them in the order written. That
 * order holds because no slug is a whole number: a key such as "2024" would move in front of the
 * others. Within one category a slug can stand only once, since an object holds one value for each
 * key.
 */
const category = (id: string, title: string, titleBySlug: Record<string, string>): HelpCategory => ({
  id,
  title,
  articles: Object.entries(titleBySlug).map(([slug, title]) => ({ slug, title })),
});

/**
 * The order matters beyond the display: the tests expect one row that runs through the categories,
 * with quick-start first and faq last. An article that stands twice takes its neighbours from its
 * first place. So policy-and-controls comes between getting-better-answers and dwp-format,
 * although it also closes "Privacy and safety", where how-dw-learns has it as its previous
 * article. Its title is written out at both places, so change the two together.
 */
export const HELP_CATEGORIES: readonly HelpCategory[] = [
  category("getting-started", "Getting started", {
    "quick-start": "Quick start",
    "how-it-works": "How Corvane works",
    "your-first-week": "Your first week with Corvane",
  }),
  category("bringing-your-history", "Bringing your history", {
    migration: "Migration guide (per vendor)",
    "what-gets-imported": "What gets imported, what doesn't",
  }),
  category("using-dw", "Using Corvane day-to-day", {
    "picking-your-ais": "Picking your AIs",
    "byok-setup": "Bringing your own API keys",
    "getting-better-answers": "Getting better answers",
    "policy-and-controls": "Policy and controls",
    "dwp-format": "Writing policies, guidelines & intents",
    "customizing-look": "Customizing the look",
    "your-analytics": "Your analytics",
  }),
  category("privacy-safety", "Privacy and safety", {
    "where-your-data-lives": "Where your data lives",
    "what-dw-redacts": "What Corvane redacts automatically",
    "policy-and-controls": "Policy and controls",
  }),
  category("making-dw-smarter", "Making Corvane smarter", {
    "how-dw-learns": "How Corvane learns you",
    "contributing-to-dw": "Helping make Corvane smarter for everyone",
  }),
  category("pages", "Pages & screens", {
    "page-dashboard": "Dashboard",
    "page-chat": "Chat",
    "page-history": "History & search",
    "page-activity": "Activity timeline",
    "page-import": "Import",
    "page-benchmarks": "Benchmarks",
    "page-routines": "Routines",
    "page-library": "Library (rules, behavior, policies)",
    "page-marketplace": "Marketplace",
    "page-billing": "Billing & budget",
  }),
  category("settings", "Settings", {
    "settings-overview": "Settings — what lives where",
    "settings-account-security": "Account & security (2FA, devices)",
    "settings-behavior": "Behavior & AI modes",
    "settings-vendors": "Vendors (your own keys)",
    "settings-context": "Context filters & injection",
    "settings-privacy-redaction": "Privacy & redaction (custom patterns)",
    "settings-notifications": "Notifications & alerts",
    "settings-data-sync": "Data, sync & vault",
    "settings-developer": "Developer (API tokens, webhooks)",
  }),
  category("family-team", "For families & teams", {
    "family-controls": "Family controls (parents)",
    "team-admin": "Team admin",
    "audit-compliance": "Audit logs & compliance export",
  }),
  category("apps", "Apps & integrations", {
    "tray-app": "Desktop tray app",
    "browser-extension": "Browser extension",
    cli: "CLI (dw command)",
    "vscode-extension": "VS Code extension",
    "api-webhooks": "API & webhooks (developers)",
  }),
  category("troubleshooting", "Troubleshooting", {
    "common-issues": "Common issues",
    faq: "FAQ",
  }),
];
