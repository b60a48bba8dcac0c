/** The marketplace: finding, installing, rating and submitting items. */
import type { Context } from "hono";
import { type Installation, marketplaceApi } from "#common/api/marketplace.ts";
import { MARKETPLACE_CATEGORIES, PRIVACY_PACK_KIND, PROMPT_KIND } from "#common/catalogue/kinds.ts";
import { oneOf } from "#common/normalise.ts";
import { isVendorId } from "#common/vendors.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import { forbidden, Refusal, refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { parseYamlMapping } from "../../../services/artifacts/yaml.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { readPrivacyMode } from "../../../services/assistant/callers.ts";
import { createLocalChoice } from "../../../services/assistant/localChoice.ts";
import { NO_KEY, requireAnswer } from "../../../services/assistant/refusals.ts";
import { requireSmartMode } from "../../../services/memories/requireSmartMode.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createSources } from "../../../services/sources/sources.ts";
import { createPackComposer } from "./composer.ts";
import { createFeedback } from "./feedback.ts";
import { createInstaller, type InstallWish } from "./installer.ts";
import { createItems, type ItemQuery } from "./items.ts";
import { type Item, toMarketplaceItem, toTemplateItem } from "./listing.ts";
import { readPrompt, readPublishedFile, readTemplate } from "./readListing.ts";
import { recommend } from "./recommendations.ts";
import { createScores, gradingQuestion, readGrades } from "./scores.ts";
import { createSignatures } from "./signatures.ts";
import { createSubmissions } from "./submissions.ts";

/**
 * Both limits are counted per account, as the account id is part of the key given to
 * `limits.take`.
 */
const TESTS_PER_MINUTE = 10;
const COMMENTS_PER_MINUTE = 20;
const SHOWN_TAGS = 50;
/**
 * Used in both directions by `filterByKind`: "behavior" asks for exactly these kinds, and
 * "template" leaves them out.
 */
const BEHAVIOR_KINDS = ["policy", "guideline", "persona", "strategy"];

/** The public catalogue's "behavior" and "template" each stand for several kinds. Commas part a list of kinds. */
function filterByKind(kind = "all"): Pick<ItemQuery, "kinds" | "exceptKinds"> {
  // No restriction at all. A missing kind lands here too, through the default "all".
  if (["", "all", "recommended"].includes(kind)) return {};
  if (kind === "template") return { exceptKinds: [...BEHAVIOR_KINDS, "playbook", "pack", PRIVACY_PACK_KIND] };
  // "pack,persona" becomes a list of two, and a single kind a list of one. Names are not checked
  // against the known kinds here.
  return { kinds: kind === "behavior" ? BEHAVIOR_KINDS : kind.split(",") };
}

export default defineRoutes(marketplaceApi, ({ use }) => {
  const [items, installer, feedback] = [use(createItems), use(createInstaller), use(createFeedback)];
  const [submissions, signatures, compose] = [
    use(createSubmissions),
    use(createSignatures),
    use(createPackComposer),
  ];
  const scores = use(createScores);
  const [assistant, limits] = [use(createAssistant), use(createRateLimits)];
  const [preferences, sources] = [use(createPreferences), use(createSources)];
  const findLocalPin = use(createLocalChoice);

  // The install routes all pass through here. The memory check comes first, so that a refusal
  // leaves nothing installed.
  function install(accountId: string, item: Item, wish: InstallWish, c: Context): Installation {
    if (installer.addsMemory(item)) requireSmartMode(c);
    return installer.install(accountId, item, wish);
  }

  // Flags in the query are compared with the text "true", so any other value, or none, leaves the
  // filter off.
  return {
    "GET /v1/templates": ({
      account,
      query: { kind, source, featured, installed, audience, q, sort, limit },
    }) =>
      items
        .search({
          // These two have pages of their own.
          exceptKinds: [PROMPT_KIND, PRIVACY_PACK_KIND],
          ...filterByKind(kind),
          source: oneOf(source, ["builtin", "community"], undefined),
          onlyFeatured: featured === "true",
          onlyInstalled: installed === "true",
          search: q,
          audience,
          sort,
          limit,
        })
        .map((item) => toTemplateItem(item, account.id)),
    "GET /v1/marketplace/items": ({
      account,
      query: { kind, source, featured, tag, category, q, sort, page, ...sizes },
    }) => {
      // Callers may give the page size under either name, and the smaller one wins. Both must be
      // numbers by now, since a missing one would turn the result into NaN.
      const size = Math.min(sizes.limit, sizes.page_size);
      // One row more than the page holds is asked for, which shows whether another page follows
      // without a separate count. Pages start at 1: page 3 with 20 items skips 40 rows and asks
      // for 21. The account may be absent here, hence the optional id.
      const found = items.search({
        ...filterByKind(kind),
        source: source === "all" ? undefined : source === "system" ? "builtin" : "community",
        onlyFeatured: featured === "true",
        search: q,
        tag,
        category,
        accountId: account?.id,
        sort,
        limit: size + 1,
        offset: (page - 1) * size,
      });
      // The extra row is cut off and only decides `next_page`. In the example above, 21 rows give
      // page 4 and 20 rows give null.
      return {
        items: found.slice(0, size).map((item) => toMarketplaceItem(item, account?.id)),
        next_page: found.length > size ? page + 1 : null,
      };
    },
    "GET /v1/marketplace/search": ({ account, query: { q, limit } }) => ({
      items: items.search({ search: q, limit }).map((item) => toMarketplaceItem(item, account?.id)),
    }),
    "GET /v1/marketplace/tags": () => items.listTags(SHOWN_TAGS),
    "GET /v1/marketplace/categories": () => ({ categories: MARKETPLACE_CATEGORIES }),
    "GET /v1/marketplace/items/saved": ({ account, query }) => ({
      items: items
        .listInstalled(account.id)
        .filter(({ kind }) => kind === (query.kind ?? kind))
        .map((item) => toMarketplaceItem(item, account.id)),
    }),
    "GET /v1/marketplace/items/:slug/:version": ({ account, params }) =>
      toMarketplaceItem(items.get(params), account?.id),
    "GET /v1/marketplace/items/:slug/:version/yaml": ({ params }) => ({
      yaml: items.readDocuments(items.get(params)),
    }),
    "GET /v1/recommendations/onboarding": ({ account }) => ({
      categories: recommend(
        preferences.get(account.id).system_prompt ?? "",
        items.listInstalled(account.id).map(({ slug }) => slug),
      ),
    }),

    "GET /v1/marketplace/installed": ({ account }) => ({ items: installer.list(account.id) }),
    "POST /v1/templates/:slug/install": ({ account, params, query, body, c }) =>
      install(account.id, items.get(params), { ...query, ...body }, c),
    "POST /v1/dwp/install/:kind/:id": ({ account, params: { kind, id }, query, body, c }) =>
      install(account.id, items.get({ slug: id, kind }), { ...query, ...body }, c),
    "POST /v1/marketplace/install/:slug/:version": ({ account, params, query, body, c }) =>
      install(account.id, items.get(params), { ...query, ...body }, c),
    "POST /v1/marketplace/items/:slug/:version/save": ({ account, params }) => {
      // Saving counts as an install but does not go through `install`, so the memory check plays
      // no part. `kind` comes after the spread, which limits the lookup to prompts.
      items.countInstall(account.id, items.get({ ...params, kind: PROMPT_KIND }));
      return {};
    },

    "POST /v1/marketplace/items/:slug/:version/rate": ({ account, params, body }) =>
      feedback.rate(account.id, items.get(params), body.stars, body.review),
    "POST /v1/marketplace/rate/:slug": ({ account, params, body }) =>
      feedback.rate(account.id, items.get(params), body.rating, body.review),
    "GET /v1/marketplace/items/:slug/:version/reviews": ({ params, query }) =>
      feedback.listReviews(items.get(params), query),
    "GET /v1/marketplace/reviews/:slug": ({ params, query }) =>
      feedback.listReviews(items.get(params), query),
    "GET /v1/marketplace/items/:slug/:version/comments": ({ params }) => ({
      comments: feedback.listComments(items.get(params)),
    }),
    "POST /v1/marketplace/items/:slug/:version/comments": ({ account, params, body }) => {
      // The item is looked up before the limit is taken, so a failed lookup costs the account none
      // of its allowance.
      const item = items.get(params);
      limits.take(`comment ${account.id}`, COMMENTS_PER_MINUTE);
      return feedback.addComment(account.id, item, body.comment);
    },
    "DELETE /v1/marketplace/items/:slug/:version/comments/:id": ({ account, params }) => {
      // Whether this account may remove the comment is left to `removeComment`, which is why it
      // gets the whole account and not just the id.
      feedback.removeComment(account, items.get(params), params.id);
      return {};
    },

    "GET /v1/marketplace/items/:slug/score": ({ params }) => scores.read(items.get(params)),
    // A run leaves its figures in the score, and nothing that could be listed.
    "GET /v1/marketplace/items/:slug/eval-runs": ({ params }) => {
      // The result is dropped on purpose: the lookup is there so that a slug it refuses fails
      // here, and does not answer with an empty list.
      items.get(params);
      return { runs: [] };
    },
    "POST /v1/marketplace/items/:slug/test": async ({ account, params, body, signal, c }) => {
      const prompt = items.get({ ...params, kind: PROMPT_KIND });
      // Taken once per request, although a graded test puts two questions to a model.
      limits.take(`prompt test ${account.id}`, TESTS_PER_MINUTE);
      // Both the test and its grading go through this function, so they share the same model
      // choice, redaction, privacy mode and abort signal.
      const ask = (question: { instructions: string; prompt: string }) =>
        assistant
          .ask({
            ...question,
            // No layers: a stranger's prompt gets nothing of the account but the sample.
            accountId: account.id,
            purpose: "prompt-test",
            conversationId: undefined,
            // The page names a vendor alone, and its user nobody.
            pin: isVendorId(body.model_id) ? findLocalPin(account.id) : undefined,
            routing: { preferred: [body.model_id] },
            // The sample is somebody's own text, and no browser has hidden anything in it.
            redaction: "always",
            privacyMode: readPrivacyMode(c),
            signal,
          })
          .catch((failure) => {
            // A missing key is answered with status 503, keeping its code and message. Every other
            // failure is thrown on unchanged.
            throw failure instanceof Refusal && failure.code === NO_KEY
              ? refuse(503, NO_KEY, failure.message)
              : failure;
          });
      const text = String(prompt.body);
      // The published prompt acts as the instructions and the caller's sample as the question.
      // `requireAnswer` stands before the grading, so a run it refuses is never graded.
      const result = requireAnswer(await ask({ instructions: text, prompt: body.input }));
      // The grader below is shown this same text, so it judges exactly what the caller gets to
      // see.
      const output = withCutNote(result);
      // Without a wish for grades the second question is never asked.
      if (!body.grades) return { output, score: null };
      // If no grades can be read from the reply, the score is null and the caller still gets the
      // output. Grades that can be read are stored under the vendor and model that gave the tested
      // answer, taken from `result` and not from the requested model.
      const grades = readGrades((await ask(gradingQuestion(text, body.input, output))).text);
      return {
        output,
        score: grades ? scores.add(account.id, prompt, `${result.vendor}:${result.modelId}`, grades) : null,
      };
    },

    "POST /v1/templates": ({ account, body }) => {
      // `readTemplate` runs first, so a template it refuses is never saved. The draft gets both
      // the finished listing and the body as submitted.
      submissions.saveDraft(account, readTemplate(body), body);
      return {};
    },
    "GET /v1/templates/submissions": ({ account }) => ({ submissions: submissions.listOwn(account.id) }),
    "DELETE /v1/templates/:id": ({ account, params }) => {
      submissions.takeBack(account.id, params.id);
      return {};
    },
    "DELETE /v1/marketplace/items/:slug": ({ account, params }) => {
      // The route compares no owner itself; `withdraw` gets the whole account for that.
      items.withdraw(account, items.get(params));
      return {};
    },
    "POST /v1/templates/:id/submit": ({ account, params }) => {
      submissions.submitDraft(account, params.id);
      return {};
    },
    "POST /v1/marketplace/publish": ({ account, body: { yaml_text, visibility } }) => {
      // The text is parsed once, and the same document serves both the reading and the signature
      // check.
      const document = parseYamlMapping(yaml_text);
      const listing = readPublishedFile(yaml_text, document);
      const isVerified = signatures.isSignedBy(account.id, document);
      // The two fields after the spread replace the defaults that `readPublishedFile` filled in. A
      // signature that does not match stops nothing: the item is submitted as unverified, and the
      // answer says so.
      submissions.submit(account, { ...listing, isVerified, isListed: visibility === "public" });
      return { slug: listing.slug, signature_valid: isVerified };
    },
    "POST /v1/marketplace/items": ({ account, body }) => {
      // Without `updates` this is a new prompt, and `readPrompt` gives it a fresh slug and version
      // 1.0.0.
      const earlier = body.updates ? items.get({ slug: body.updates, kind: PROMPT_KIND }) : undefined;
      // Has to come before `readPrompt`, which merges the earlier prompt's text into the new one
      // and takes over its slug.
      if (earlier && earlier.accountId !== account.id)
        throw forbidden("Only its author can change a prompt.");
      const listing = readPrompt(body, earlier);
      // Decided by the listing and not by the submitted visibility, because an update keeps the
      // state of the earlier prompt. Listed prompts wait for review, while unlisted ones are out
      // at once, and the status returned below follows the same field.
      if (listing.isListed) submissions.submit(account, listing);
      else submissions.publishUnlisted(account, listing);
      return { slug: listing.slug, status: listing.isListed ? "pending_review" : "published" };
    },

    "GET /sources": ({ account }) => {
      // The title falls back to the address and then to the id. Only null or undefined triggers
      // this, so an empty title stays empty.
      const own = sources
        .list(account.id)
        .map(({ id, title, source_url }) => ({ id, title: title ?? source_url ?? id }));
      // The same list is returned under both names.
      return { sources: own, items: own };
    },
    "POST /v1/packs/compose": ({ account, body }) => compose(account.id, body),
  };
});
