/** The library of reusable texts and its marketplace. What goes in and what comes back is held to the same rules. */
import { capList, dateText, looseNumber, oneOf, trimText } from "#common/normalise.ts";
import { ARTIFACT_KINDS } from "#common/vocabulary.ts";
import { invalidRequest } from "#node/errors.ts";
import type { Payload, Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "./driftwellIpcClient.ts";
import { readTrimmedReply, type Specials } from "./readReply.ts";

type Summary = Result<"artifacts.get">["artifact"];
type Identity = Payload<"artifacts.get">;

/**
 * Groups of lower-case letters and digits joined by single hyphens or colons: "team:code-review"
 * passes, while "a--b", "-a", "Team" and an empty text do not.
 */
const SLUG = /^[a-z0-9]+(?:[-:][a-z0-9]+)*$/;
const VERSION = /^[0-9]+\.[0-9]+\.[0-9]+(?:-[a-z0-9.-]+)?$/;
const CONTENT_MAX = 100_000;
const TAGS_MAX = 20;

/**
 * The pattern is tested on the text that trimText gives back, and that same text is returned, so a
 * caller never holds a form that was not tested. Both patterns need at least one character, so an
 * empty text is refused as well.
 */
function matching(value: unknown, max: number, pattern: RegExp, message: string): string {
  const text = trimText(value, max);
  if (!pattern.test(text)) throw invalidRequest(message);
  return text;
}

const slugOf = (value: unknown) => matching(value, 120, SLUG, "Artifact slug is invalid.");
const versionOf = (value: unknown) => matching(value, 32, VERSION, "Artifact version is invalid.");
/**
 * Builds a new object from the two checked fields, so whatever else the payload carries is not
 * sent along.
 */
const identityOf = ({ slug, version }: Identity): Identity => ({
  slug: slugOf(slug),
  version: versionOf(version),
});

/**
 * There is no default kind: the fallback is undefined so that an unknown value ends in an error
 * instead of being stored or shown as some other kind.
 */
function kindOf(value: unknown): Summary["kind"] {
  const kind = oneOf(value, ARTIFACT_KINDS, undefined);
  if (!kind) throw invalidRequest("Artifact kind is invalid.");
  return kind;
}
/**
 * Only a filter may say "all". An artifact itself goes through kindOf.
 */
const filterOf = (value: unknown) => (value === "all" ? value : kindOf(value));

function nameOf(value: unknown): string {
  const name = trimText(value, 160);
  if (name === "") throw invalidRequest("Required artifact text is missing.");
  return name;
}

/** A document is passed on as it was written: what is cut or trimmed would be lost with the next save. */
function contentOf(value: unknown): string {
  // Anything but a string counts as empty. mutationOf then refuses it, while get hands an empty
  // document on.
  const text = typeof value === "string" ? value : "";
  // Exactly 100,000 characters still pass. A longer text is refused, not cut.
  if (text.length > CONTENT_MAX) throw invalidRequest("Artifact content is too long.");
  return text;
}

const tagsOf = (value: unknown): string[] => {
  // Repeats are removed before the limit is applied. Twenty times "a" followed by "b" gives ["a",
  // "b"], where a limit of 20 set first would have lost "b".
  const tags = capList(value, Number.POSITIVE_INFINITY, (tag) => trimText(tag, 64) || undefined);
  return [...new Set(tags)].slice(0, TAGS_MAX);
};

/**
 * Serves the page that is asked for and the one in the reply. Both bounds are whole, so cutting
 * the fraction off afterwards, as from 2.7 to 2, can't leave the range.
 */
const pageOf = (value: unknown) => Math.trunc(looseNumber(value, 1, 1_000));
/**
 * A missing or unknown status also becomes "published"; only the exact word "draft" keeps an
 * artifact a draft.
 */
const statusOf = (value: unknown) => (value === "draft" ? "draft" : "published");

/**
 * The functions that check outgoing payloads also read replies, so a stricter rule here also
 * narrows which stored artifacts can be shown.
 */
const FIELDS = { slug: slugOf, version: versionOf, kind: kindOf, name: nameOf, tags: tagsOf };
const SUMMARY: Specials<Summary> = { ...FIELDS, source: "user", status: "published", updatedAt: dateText };

function mutationOf(payload: Payload<"artifacts.create">): Payload<"artifacts.create"> {
  const content = contentOf(payload.content);
  // The trimmed copy serves this test alone. The content goes out with its own spaces and line
  // ends.
  if (content.trim() === "") throw invalidRequest("Required artifact text is missing.");
  // Without a revision the field is left out entirely, not sent as undefined.
  const { revision } = payload;
  return {
    ...identityOf(payload),
    kind: kindOf(payload.kind),
    name: nameOf(payload.name),
    description: trimText(payload.description, 1_000),
    tags: tagsOf(payload.tags),
    content,
    status: statusOf(payload.status),
    ...(revision && { revision }),
  };
}

/**
 * The field readers throw errors that blame the request. While a reply is read the fault is not
 * the caller's, so each such error is replaced here. The reading is passed as a function because
 * it has to run inside the try.
 */
function needArtifact<T>(read: () => T): T {
  try {
    return read();
  } catch {
    throw new Error("Artifact response was invalid.");
  }
}

/**
 * Payloads are checked while the arguments of a request are built, so an invalid one rejects
 * before anything is sent.
 */
export function createArtifactLibraryProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 15_000 }),
): Provider<"artifacts"> {
  return {
    async list({ kind, query, limit }) {
      const reply = await client.request("LIST_ARTIFACTS", {
        kind: filterOf(kind),
        query: trimText(query, 200),
        limit: Math.trunc(looseNumber(limit, 1, 200, 100)),
      });
      return readTrimmedReply("artifacts.list", reply, {
        artifacts: SUMMARY,
        total: (total) => Math.trunc(looseNumber(total, 0, 1_000_000)),
      });
    },

    async get(identity) {
      const reply = await client.request("GET_ARTIFACT", identityOf(identity));
      // Read outside needArtifact, so a document over the limit is reported as too long and not
      // just as an invalid response. The reader below then returns this checked text as it is.
      const content = contentOf(reply.content);
      return needArtifact(() =>
        readTrimmedReply("artifacts.get", reply, { artifact: SUMMARY, content: () => content }),
      );
    },

    async create(payload) {
      const reply = await client.request("CREATE_ARTIFACT", mutationOf(payload));
      // The request stands before the try: a creation that the daemon refuses still rejects, and
      // only an unreadable answer is tolerated.
      try {
        return readTrimmedReply("artifacts.create", reply, { artifact: SUMMARY });
      } catch {
        // It was stored, so an answer that cannot be read is no failure; the window then reads the list.
        return { artifact: null as unknown as Summary, synced: reply.synced === true };
      }
    },

    async update(payload) {
      const reply = await client.request("UPDATE_ARTIFACT", mutationOf(payload));
      return needArtifact(() => readTrimmedReply("artifacts.update", reply, { artifact: SUMMARY }));
    },

    remove: async (identity) =>
      readTrimmedReply("artifacts.remove", await client.request("DELETE_ARTIFACT", identityOf(identity))),

    revoke: async (identity) =>
      readTrimmedReply("artifacts.revoke", await client.request("REVOKE_ARTIFACT", identityOf(identity))),

    async browseMarketplace({ kind, query, page }) {
      const reply = await client.request("LIST_MARKETPLACE", {
        kind: filterOf(kind),
        query: trimText(query, 200),
        page: pageOf(page),
      });
      return readTrimmedReply("artifacts.browseMarketplace", reply, {
        items: {
          ...FIELDS,
          source: "community",
          // A rating keeps its fraction, such as 4.5, while the installs are cut to a whole
          // number.
          rating: (rating) => looseNumber(rating, 0, 5),
          installs: (installs) => Math.trunc(looseNumber(installs, 0, 1_000_000_000)),
        },
        page: pageOf,
      });
    },

    async install(identity) {
      const reply = await client.request("INSTALL_MARKETPLACE_ARTIFACT", identityOf(identity));
      return readTrimmedReply("artifacts.install", reply, { slug: slugOf, version: versionOf, kind: kindOf });
    },
  };
}
