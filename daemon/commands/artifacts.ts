/**
 * The library of reusable texts, and the marketplace that it can be filled from. What a signed-in user makes or
 * installs belongs to the account; what was made without one, or with "Local only", stays on this computer.
 */
import { describeTaken } from "#common/dwp/artifactForm.ts";
import { capList, clampNumber, cutText, oneOf } from "#common/normalise.ts";
import { ARTIFACT_KINDS } from "#common/vocabulary.ts";
import { type Args, refuseCommand, requiredText, takeWithinBytes } from "#node/commands.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";
import { createAccountArtifacts } from "../library/accountArtifacts.ts";
import { type AccountEntry, type Entry, type Fields, keyOf, matcherOf } from "../library/entries.ts";
import { createAccountMarketplace, createOwnMarketplace } from "../library/marketplace.ts";
import { createOwnArtifacts } from "../library/ownArtifacts.ts";
import { publishDocument } from "../library/publishing.ts";

const identityIn = (args: Args) => ({
  slug: requiredText(args, "slug", 120),
  version: requiredText(args, "version", 32),
});
const filterIn = (args: Args) => ({
  kind: oneOf(args.kind, ARTIFACT_KINDS, undefined),
  query: cutText(args.query, 200),
});

function fieldsIn(args: Args): Fields {
  const kind = oneOf(args.kind, ARTIFACT_KINDS, undefined);
  if (!kind) throw refuseCommand("INVALID_ARGUMENT", "The library does not know this kind of artifact.");
  return {
    ...identityIn(args),
    kind,
    name: requiredText(args, "name", 160),
    description: cutText(args.description, 1_000),
    tags: capList(args.tags, 20, (tag) => cutText(tag, 64) || undefined),
    content: requiredText(args, "content", 100_000),
    status: args.status === "draft" ? "draft" : "published",
  };
}

const isSynced = (entry: Entry): entry is AccountEntry => "id" in entry;

function summaryOf(entry: Entry) {
  const { slug, version, kind, name, description, tags, status, source, updatedAt } = entry;
  const builtin = isSynced(entry) && entry.builtin;
  return {
    ...{ slug, version, kind, name, description, tags, status, source, updatedAt },
    builtin,
    owned: !builtin,
    synced: isSynced(entry),
  };
}

/** The window tells artifacts apart by slug and version alone, so the account's get a suffix where two share these. */
function withUniqueKeys(entries: readonly Entry[]): Entry[] {
  const counts = new Map<string, number>();
  for (const key of entries.map(keyOf)) counts.set(key, (counts.get(key) ?? 0) + 1);
  return entries.map((entry) => {
    if (!isSynced(entry) || counts.get(keyOf(entry)) === 1) return entry;
    const suffix = sha256Hex(entry.id).slice(0, 8);
    return { ...entry, slug: `${entry.slug.slice(0, 110).replace(/[-:]$/, "")}:${suffix}` };
  });
}

export const artifacts = ((services) => {
  const { session, privacy } = services;
  const [own, account] = [createOwnArtifacts(services), createAccountArtifacts(services)];
  const [ownMarketplace, accountMarketplace] = [
    createOwnMarketplace(services, own),
    createAccountMarketplace(services),
  ];

  const isSignedIn = async () => (await session.status()).authenticated;
  const usesAccount = async () => (await isSignedIn()) && !privacy.isLocalOnly();
  const chooseMarketplace = async () => ((await usesAccount()) ? accountMarketplace : ownMarketplace);

  function listAll(): Entry[] {
    const there = account.list();
    return [
      ...there.filter(({ builtin }) => !builtin),
      ...own.list(),
      ...there.filter(({ builtin }) => builtin),
    ];
  }
  const findEntry = (args: Args) =>
    withUniqueKeys(listAll()).find((entry) => keyOf(entry) === keyOf(identityIn(args)));

  function requireEntry(args: Args): Entry {
    const entry = findEntry(args);
    if (!entry) throw refuseCommand("NOT_FOUND", "That artifact is no longer in the library.");
    return entry;
  }

  function reportSaved(saved: Entry) {
    if (!isSynced(saved)) return { artifact: summaryOf(saved), synced: false };
    const listed = withUniqueKeys(listAll()).find((entry) => isSynced(entry) && entry.id === saved.id);
    return { artifact: summaryOf(listed ?? saved), synced: true };
  }

  return {
    commands: defineCommands({
      async LIST_ARTIFACTS(args) {
        const isCurrent = (await usesAccount()) && (await account.refresh());
        const found = withUniqueKeys(listAll()).filter(matcherOf(filterIn(args)));
        return {
          artifacts: takeWithinBytes(found.slice(0, clampNumber(args.limit, 1, 200)).map(summaryOf)),
          total: found.length,
          ...((await isSignedIn()) && { account: isCurrent ? "current" : "copy" }),
        };
      },
      GET_ARTIFACT(args) {
        const entry = requireEntry(args);
        return {
          artifact: summaryOf(entry),
          content: entry.content,
          ...(isSynced(entry) && {
            instructions: entry.instructions,
            webUse: entry.webUse,
            revision: entry.revision,
          }),
        };
      },
      async CREATE_ARTIFACT(args) {
        const fields = fieldsIn(args);
        const home = (await usesAccount()) ? account : own;
        if (listAll().some((entry) => keyOf(entry) === keyOf(fields)))
          throw refuseCommand("VERSION_EXISTS", describeTaken(keyOf(fields)));
        return reportSaved(await home.add(fields));
      },
      async UPDATE_ARTIFACT(args) {
        const [entry, fields] = [requireEntry(args), fieldsIn(args)];
        const revision = cutText(args.revision, 100) || undefined;
        return reportSaved(
          isSynced(entry) ? await account.update(entry, fields, revision) : own.update(entry, fields),
        );
      },
      async DELETE_ARTIFACT(args) {
        const entry = findEntry(args);
        if (!entry) return { deleted: false, synced: false };
        await (isSynced(entry) ? account.remove(entry) : own.remove(entry));
        return { deleted: true, synced: isSynced(entry) };
      },
      async REVOKE_ARTIFACT(args) {
        const entry = requireEntry(args);
        await (isSynced(entry) ? account.revoke(entry) : own.revoke(entry));
        return { revoked: true, synced: isSynced(entry) };
      },

      async LIST_MARKETPLACE(args) {
        const page = Math.trunc(clampNumber(args.page, 1, 1_000));
        return { items: await (await chooseMarketplace()).list(filterIn(args), page), page };
      },
      async INSTALL_MARKETPLACE_ARTIFACT(args) {
        const item = identityIn(args);
        return { installed: true, ...item, kind: await (await chooseMarketplace()).install(item) };
      },
      async PUBLISH_ARTIFACT(args) {
        if (!(await usesAccount()))
          throw refuseCommand("NOT_SIGNED_IN", 'Sign in and switch "Local only" off first.');
        return publishDocument(services.accountService.ask, requiredText(args, "yaml", 500_000));
      },
    }),
  };
}) satisfies CreateCommandGroup;
