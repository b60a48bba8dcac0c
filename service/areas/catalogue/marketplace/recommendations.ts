/** Built-in items that fit what an account has written about itself. No model is asked. */
import type { RecommendationCategory } from "#common/api/marketplace.ts";
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";

/**
 * The answer lists its categories in this order.
 */
const KINDS = ["pack", "persona", "guideline", "policy", "playbook"];
const PER_KIND = 6;

/** A tag, and the beginnings of the words that suggest it. */
const SIGNS = Object.entries({
  engineering: /\b(engineer|develop|programm|software|cod(e|ing))/i,
  writing: /\b(writ|author|editor|journalis|marketing)/i,
  research: /\b(research|scien|analys|academic)/i,
  education: /\b(teach|student|tutor|school|stud(y|ies))/i,
  legal: /\b(legal|law|attorney|real estate)/i,
  finance: /\b(financ|accountan|invest|bank)/i,
  family: /\b(parent|mother|father|family|child|kids?\b|toddler)/i,
  sales: /\b(sales|founder|business)/i,
  support: /\b(support|customer)/i,
  planning: /\b(manag|plann)/i,
});

export function recommend(profile: string, installedSlugs: readonly string[]): RecommendationCategory[] {
  const interests = SIGNS.filter(([, sign]) => sign.test(profile)).map(([tag]) => tag);
  // An item needs at least one tag among the interests, so an empty profile gives an empty list.
  // The cap comes after that filter, so items that do not fit use up no places.
  return KINDS.map((kind) => ({
    kind,
    items: BUILTIN_CATALOGUE.filter((item) => item.kind === kind && !installedSlugs.includes(item.slug))
      .map(({ slug, name, description, tags }) => ({
        id: slug,
        title: name,
        description,
        reasons: tags.filter((tag) => interests.includes(tag)).map((tag) => `Your profile points to ${tag}.`),
      }))
      .filter(({ reasons }) => reasons.length > 0)
      .slice(0, PER_KIND),
  })).filter(({ items }) => items.length > 0);
}
