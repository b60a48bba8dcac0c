/** The library of reusable texts, in versions, and the marketplace that it can be filled from. */
import { capList, clampNumber, cutText, oneOf } from "../../../common/normalise.ts";
import { ARTIFACT_KINDS } from "../../../common/vocabulary.ts";
import { type Args, fitting, isoDate, refuse, requiredText } from "../../commands.ts";
import { createRecords } from "../../records.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";
import { MARKETPLACE } from "../library/marketplace.ts";

/**
 * Answers commands over two record stores and one document: the texts of the library, the keys of
 * revoked ones, and the marketplace's install counts. Slug and version together identify a text,
 * so several versions of one slug stand side by side. Creating and installing both go through
 * `add`, which turns away revoked and taken keys, while an update replaces the record under its
 * key. Lists leave the content out; GET_ARTIFACT returns it beside the other fields.
 */
interface Artifact {
  readonly slug: string;
  readonly version: string;
  readonly kind: string;
  readonly name: string;
  readonly description: string;
  readonly tags: readonly string[];
  readonly content: string;
  readonly status: "draft" | "published";
  readonly source: string;
  readonly updatedAt: string;
}

const PAGE_SIZE = 100;

const keyOf = ({ slug, version }: Pick<Artifact, "slug" | "version">) => `${slug}@${version}`;
const identityIn = (args: Args) => ({
  slug: requiredText(args, "slug", 120),
  version: requiredText(args, "version", 32),
});

/** Whether each word of the query stands somewhere in what is shown of the text. */
function matcher(args: Args) {
  // Splitting an empty query gives one empty word, which the filter removes. With no words left,
  // `every` holds and each text matches.
  const words = cutText(args.query, 200).toLowerCase().split(/\s+/).filter(Boolean);
  // An unknown kind does not narrow the search here, whereas `artifactIn` refuses it.
  const kind = oneOf(args.kind, ARTIFACT_KINDS, undefined);
  return (item: Pick<Artifact, "kind" | "name" | "description" | "slug" | "tags">) => {
    const text = [item.name, item.description, item.slug, ...item.tags].join(" ").toLowerCase();
    return (!kind || item.kind === kind) && words.every((word) => text.includes(word));
  };
}

const shown = ({ content: _, ...artifact }: Artifact) => ({ ...artifact, owned: true, builtin: false });

export const artifacts: CreateCommandGroup = ({ db, documents, now }) => {
  const stored = createRecords<Artifact>(db, "artifacts", "That artifact is no longer in the library.");
  const revoked = createRecords<{ revokedAt: string }>(db, "revoked_artifacts", "");
  const installs = () => documents.get<Record<string, number>>("marketplace-installs", {});

  // Builds the whole record from the arguments, for creating and updating alike. Any status other
  // than "draft" means published, so an update that leaves the status out publishes a draft.
  function artifactIn(args: Args): Artifact {
    const kind = oneOf(args.kind, ARTIFACT_KINDS, undefined);
    if (!kind) throw refuse("INVALID_ARGUMENT", "The library does not know this kind of artifact.");
    return {
      ...identityIn(args),
      kind,
      name: requiredText(args, "name", 160),
      description: cutText(args.description, 1_000),
      tags: capList(args.tags, 20, (tag) => cutText(tag, 64) || undefined),
      content: requiredText(args, "content", 100_000),
      status: args.status === "draft" ? "draft" : "published",
      source: "user",
      updatedAt: isoDate(now()),
    };
  }

  function add(artifact: Artifact): void {
    const key = keyOf(artifact);
    // This check cannot be left to the next one: revoking removes the record from `stored`, so the
    // key would look free there.
    if (revoked.find(key))
      throw refuse("VERSION_REVOKED", `${key} was revoked and cannot come back. Choose another version.`);
    if (stored.find(key)) throw refuse("VERSION_EXISTS", `${key} is already in the library.`);
    stored.put(key, artifact);
  }

  return {
    commands: {
      LIST_ARTIFACTS(args) {
        const found = stored.list().filter(matcher(args)).map(shown);
        // `total` counts all matches before the list is cut, so it can be larger than the number
        // of artifacts sent.
        return { artifacts: fitting(found.slice(0, clampNumber(args.limit, 1, 200))), total: found.length };
      },
      GET_ARTIFACT(args) {
        const artifact = stored.get(keyOf(identityIn(args)));
        return { artifact: shown(artifact), content: artifact.content };
      },
      CREATE_ARTIFACT(args) {
        const artifact = artifactIn(args);
        add(artifact);
        return { artifact: shown(artifact), synced: false };
      },
      UPDATE_ARTIFACT(args) {
        const changed = artifactIn(args);
        // `artifactIn` always writes "user" as the source. Taking the stored one back keeps a
        // marketplace text marked as such after an edit.
        const { source } = stored.get(keyOf(changed));
        stored.put(keyOf(changed), { ...changed, source });
        return { artifact: shown({ ...changed, source }), synced: false };
      },
      // Deleting leaves no mark in `revoked`, so the same slug and version can be created again,
      // unlike after REVOKE_ARTIFACT.
      DELETE_ARTIFACT: (args) => ({ deleted: stored.remove(keyOf(identityIn(args))), synced: false }),
      /** Its identity stays known, so that no other text can ever pass for it. */
      REVOKE_ARTIFACT(args) {
        // Reading the record first makes a key that is not in the library fail here, before it
        // could be marked as revoked.
        const key = keyOf(stored.get(keyOf(identityIn(args))));
        // Both writes succeed or neither does; otherwise a failure between them could leave a
        // revoked text in the library.
        db.transaction(() => {
          revoked.put(key, { revokedAt: isoDate(now()) });
          stored.remove(key);
        })();
        return { revoked: true, synced: false };
      },

      LIST_MARKETPLACE(args) {
        // A fraction would shift the window: page 1.5 would overlap pages 1 and 2. The lower bound
        // of 1 keeps the slice from starting below 0.
        const page = Math.trunc(clampNumber(args.page, 1, 1_000));
        const counts = installs();
        // Page 2 takes the matches at 100 to 199; a page past the end is empty.
        const found = MARKETPLACE.filter(matcher(args)).slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE);
        return {
          items: found.map(({ content: _, ...item }) => ({
            ...item,
            source: "corvane",
            verified: true,
            installable: true,
            rating: 0,
            installs: counts[item.slug] ?? 0,
          })),
          page,
        };
      },
      INSTALL_MARKETPLACE_ARTIFACT(args) {
        const wanted = keyOf(identityIn(args));
        const item = MARKETPLACE.find((one) => keyOf(one) === wanted);
        if (!item) throw refuse("NOT_FOUND", "The marketplace does not offer this any more.");
        // The text comes from the catalogue, not from the arguments. `add` throws on a taken or
        // revoked key, so a failed installation is not counted below.
        add({ ...item, status: "published", source: "corvane", updatedAt: isoDate(now()) });
        const counts = installs();
        // Counted by slug, so all versions share one number, and deleting an artifact does not
        // lower it.
        documents.set("marketplace-installs", { ...counts, [item.slug]: (counts[item.slug] ?? 0) + 1 });
        return { installed: true, slug: item.slug, version: item.version, kind: item.kind };
      },
    },
  };
};
