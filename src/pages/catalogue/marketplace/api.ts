/** The requests of the marketplace page, its drawer and its dialogs. */
import type { InputOf } from "#common/api/contract.ts";
import type {
  marketplaceApi,
  PackComposeRequest,
  TemplateItem,
  TemplateSubmission,
} from "#common/api/marketplace.ts";
import { apiClient } from "../../../lib/api/client.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { browserTimeZone } from "../../../lib/format.ts";

/**
 * The contract comes in through a type-only import, so routes, parameters and bodies are checked
 * at compile time while none of its runtime code is loaded here.
 */
type Api = typeof marketplaceApi;
const call = clientFor<Api>();

/**
 * Goes out as `limit` beside the page number, so 22 reviews make one page of 20 and one of 2.
 * Changing it moves the borders of the pages.
 */
const REVIEWS_PER_PAGE = 20;

/**
 * Resolves to the bare list, whereas listItems wraps its list in `items`; loadCatalogue relies on
 * both shapes.
 */
export const listTemplates = (query: InputOf<Api["GET /v1/templates"], "query">) =>
  call("GET /v1/templates", { query });
export const listItems = (query: InputOf<Api["GET /v1/marketplace/items"], "query">) =>
  call("GET /v1/marketplace/items", { query });
export const listRecommendations = () => call("GET /v1/recommendations/onboarding");

/**
 * Both parts are needed by the routes that take it, so a TemplateItem has to go through addressOf
 * first, and the undefined case has to be handled.
 */
export interface ItemAddress {
  readonly slug: string;
  readonly version: string;
}

/** Only a community item with a version has an address of its own, and comments. */
export const addressOf = ({ source, slug, version }: TemplateItem): ItemAddress | undefined =>
  source === "community" && version ? { slug, version } : undefined;

/** With the documents of a pack's members. */
export const readDocuments = async ({ slug, version = "latest" }: TemplateItem) =>
  (await call("GET /v1/marketplace/items/:slug/:version/yaml", { params: { slug, version } })).yaml;

export const listInstalled = async () => (await call("GET /v1/marketplace/installed")).items;

interface InstallOptions {
  /** A new version replaces a copy that the user has changed only if told so. */
  readonly replaces?: boolean;
  /** The words for the item's blanks, such as [ROLE]. */
  readonly answers?: Readonly<Record<string, string>>;
}

/**
 * Chooses one of three install routes. The item's address is tried first, then the kinds with a
 * route of their own, and the slug alone is the last resort.
 */
export function installItem(item: TemplateItem, { replaces = false, answers = {} }: InstallOptions = {}) {
  // The id falls back to the slug, so the policy and guideline route has a value even for an item
  // without an id.
  const { kind, slug, id = slug } = item;
  const query = replaces ? { replace: "true" as const } : {};
  // Blank answers are dropped but the others are sent untrimmed: { "[ROLE]": "nurse", "[CITY]": "
  // " } sends just [ROLE]. If none is left, the body has no `answers` key at all.
  const given = Object.entries(answers).filter(([, answer]) => answer.trim() !== "");
  const body = {
    timezone: browserTimeZone(),
    ...(given.length > 0 && { answers: Object.fromEntries(given) }),
  };
  const params = addressOf(item);
  // Has to stand before the test of the kind: a community guideline with a version is installed by
  // its address, and the same kind without an address goes to the route below.
  if (params) return call("POST /v1/marketplace/install/:slug/:version", { params, query, body });
  if (kind === "policy" || kind === "guideline")
    return call("POST /v1/dwp/install/:kind/:id", { params: { kind, id }, query, body });
  return call("POST /v1/templates/:slug/install", { params: { slug }, query, body });
}

/** Without a `review`, the written one stays; an empty one takes it back. */
export const rateItem = (params: ItemAddress, stars: number, review?: string) =>
  call("POST /v1/marketplace/items/:slug/:version/rate", {
    params,
    body: { stars, ...(review !== undefined && { review }) },
  });

/**
 * An item without an address, such as a built-in one, still has reviews to read; they are looked
 * up by slug alone.
 */
export function listReviews(item: TemplateItem, page: number) {
  const [params, query] = [addressOf(item), { page, limit: REVIEWS_PER_PAGE }];
  return params
    ? call("GET /v1/marketplace/items/:slug/:version/reviews", { params, query })
    : call("GET /v1/marketplace/reviews/:slug", { params: { slug: item.slug }, query });
}

export const listComments = async (params: ItemAddress) =>
  (await call("GET /v1/marketplace/items/:slug/:version/comments", { params })).comments;
export const postComment = (params: ItemAddress, comment: string) =>
  call("POST /v1/marketplace/items/:slug/:version/comments", { params, body: { comment } });
export const hideComment = (address: ItemAddress, id: string) =>
  call("DELETE /v1/marketplace/items/:slug/:version/comments/:id", { params: { ...address, id } });

export const saveDraft = (body: TemplateSubmission) => call("POST /v1/templates", { body });
export const listSubmissions = async () => (await call("GET /v1/templates/submissions")).submissions;
export const deleteSubmission = (id: string) => call("DELETE /v1/templates/:id", { params: { id } });
/**
 * Takes the slug and names no version, unlike the requests for ratings and comments. Drafts and
 * submissions are addressed by id instead.
 */
export const withdrawItem = (slug: string) =>
  call("DELETE /v1/marketplace/items/:slug", { params: { slug } });
export const submitDraft = (id: string) => call("POST /v1/templates/:id/submit", { params: { id } });
export const publishYaml = (yaml_text: string, visibility?: "public") =>
  call("POST /v1/marketplace/publish", { body: { yaml_text, visibility } });

/**
 * The group's name is also the path that listComposable requests, so a new key in `selections`
 * needs a list under the same name. The answer is typed unknown, and the caller must check its
 * shape.
 */
export type ComposeGroup = Exclude<keyof PackComposeRequest["selections"], "persona">;

/** The six lists belong to several contracts. */
export const listComposable = (group: ComposeGroup) => apiClient.get<unknown>(`/${group}`);
export const composePack = (body: PackComposeRequest) => call("POST /v1/packs/compose", { body });
export const listCategories = async () => (await call("GET /v1/marketplace/categories")).categories;
