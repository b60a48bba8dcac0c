/** The two sources of the window's marketplace: the account's service, and the built-in catalogue's plain texts. */
import type { MarketplaceItem } from "#common/api/marketplace.ts";
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";
import { isOffered } from "#common/catalogue/kinds.ts";
import { PLAIN_TEXTS } from "#common/catalogue/plainTexts.ts";
import { asRecord, capList, clampNumber, cutText, oneOf, textList } from "#common/normalise.ts";
import { ARTIFACT_KINDS } from "#common/vocabulary.ts";
import { refuseCommand } from "#node/commands.ts";
import { localTimeZone } from "#node/routines/document.ts";
import type { Services } from "../services.ts";
import { type Description, type Filter, type Identity, keyOf, matcherOf } from "./entries.ts";
import type { OwnArtifacts } from "./ownArtifacts.ts";

/**
 * What the window lists. The text itself is not part of it.
 */
export interface Offer extends Description {
  readonly source: string;
  readonly verified: boolean;
  readonly installable: boolean;
  /** From 0 to 5; 0 when nobody has rated it. */
  readonly rating: number;
  /**
   * The built-in catalogue counts installs on this computer; the account's service sends its own
   * number.
   */
  readonly installs: number;
}

export interface Marketplace {
  /**
   * Pages count from 1 and hold up to PAGE_SIZE offers.
   */
  list(filter: Filter, page: number): Promise<Offer[]>;
  /** Answers the item's kind. */
  install(item: Identity): Promise<Offer["kind"]>;
}

const PAGE_SIZE = 100;
/**
 * Serves as the source of built-in offers and of what is installed from them, and is also the
 * author id that lets a pack from the service be installed here.
 */
const BUILT_IN_SOURCE = "corvane";
const INSTALLS = "marketplace-installs";
/**
 * Applies to each request. An install from the service makes two, so it can take twice as long.
 */
const TIMEOUT_MS = 6_000;

/**
 * Built once, when the module loads. An entry without a plain text, or of a kind that the window
 * doesn't know, yields an empty array, which flatMap drops.
 */
const OFFERS = BUILTIN_CATALOGUE.flatMap(({ slug, version = "1.0.0", name, description, tags, ...item }) => {
  const [content, kind] = [PLAIN_TEXTS[slug], oneOf(item.kind, ARTIFACT_KINDS, undefined)];
  return content && kind ? { slug, version, kind, name, description, tags, content } : [];
});

/** It needs no network, and its installs count this computer. */
export function createOwnMarketplace(
  { documents }: Pick<Services, "documents">,
  own: OwnArtifacts,
): Marketplace {
  const readInstalls = () => documents.get<Record<string, number>>(INSTALLS, {});
  return {
    async list(filter, page) {
      const installs = readInstalls();
      // The filter runs before the paging, so pages are cut from the matches: page 2 takes matches
      // 100 to 199, counted from 0. The content is removed last because the search looks through
      // it too.
      return OFFERS.filter(matcherOf(filter))
        .slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE)
        .map(({ content: _, ...item }) => ({
          ...item,
          source: BUILT_IN_SOURCE,
          verified: true,
          installable: true,
          rating: 0,
          installs: installs[item.slug] ?? 0,
        }));
    },
    async install(wanted) {
      // Slug and version must both match, so an older version that the catalogue has since
      // replaced is refused.
      const item = OFFERS.find((offer) => keyOf(offer) === keyOf(wanted));
      if (!item) throw refuseCommand("NOT_FOUND", "The marketplace does not offer this any more.");
      // Comes before the counting, so that an install that throws here isn't counted.
      own.add({ ...item, status: "published" }, BUILT_IN_SOURCE);
      const installs = readInstalls();
      // The count belongs to the slug, whatever the version. Nothing is awaited between reading
      // and writing it, so two installs can't overwrite each other's count.
      documents.set(INSTALLS, { ...installs, [item.slug]: (installs[item.slug] ?? 0) + 1 });
      return item.kind;
    },
  };
}

function offerOf(value: unknown): Offer | undefined {
  // Ties the field names to the service's item type, while the values stay unknown and have to go
  // through the checks below.
  const item: { readonly [Field in keyof MarketplaceItem]?: unknown } = asRecord(value);
  const kind = oneOf(item.kind, ARTIFACT_KINDS, undefined);
  return (
    kind && {
      slug: cutText(item.slug, 120),
      version: cutText(item.version, 32),
      kind,
      name: cutText(item.name, 160),
      description: cutText(item.description, 1_000),
      tags: textList(item.tags, 20, 64),
      source: cutText(item.author_id, 40),
      verified: item.is_verified === true,
      installable: true,
      rating: clampNumber(item.rating_avg, 0, 5),
      installs: clampNumber(item.install_count),
    }
  );
}

export function createAccountMarketplace({ accountService }: Pick<Services, "accountService">): Marketplace {
  // A function, because a timeout signal starts counting when it is made. One shared signal would
  // run out and abort later requests.
  const inTime = () => ({ signal: AbortSignal.timeout(TIMEOUT_MS) });
  return {
    async list({ kind, query }, page) {
      // Without a wanted kind, each known kind is compared with itself, so all offered ones
      // remain. With one, it is that kind alone, or nothing if it isn't offered.
      const kinds = ARTIFACT_KINDS.filter((known) => isOffered(known) && known === (kind ?? known));
      // Otherwise the request would go out with an empty kind.
      if (kinds.length === 0) return [];
      const search = { source: "all", kind: kinds.join(), q: query, page, limit: PAGE_SIZE };
      const reply = await accountService.ask("GET /v1/marketplace/items", { query: search, ...inTime() });
      return capList(reply.items, PAGE_SIZE, offerOf);
    },
    async install({ slug, version }) {
      const params = { slug, version };
      // Fetches the item first, because its kind and author decide whether the install may be
      // requested at all.
      const item = await accountService.ask("GET /v1/marketplace/items/:slug/:version", {
        params,
        ...inTime(),
      });
      const kind = oneOf(item.kind, ARTIFACT_KINDS, undefined);
      if (!kind)
        throw refuseCommand("NOT_INSTALLABLE", "This version of the application can't install that.");
      // Its members would act at once, and the window could show none of them before.
      if (kind === "pack" && item.author_id !== BUILT_IN_SOURCE)
        throw refuseCommand(
          "NOT_INSTALLABLE",
          `Install "${cutText(item.name, 160)}" on the web app's Marketplace page, which shows what its members say.`,
        );
      await accountService.ask("POST /v1/marketplace/install/:slug/:version", {
        params,
        body: { timezone: localTimeZone() },
        ...inTime(),
      });
      return kind;
    },
  };
}
