/** Puts a marketplace item into an account's library, and says what it will do there. */
import type { Artifact } from "#common/api/artifacts.ts";
import type { Installation } from "#common/api/marketplace.ts";
import { fillBlanks, labelOfBlank, listBlanks } from "#common/catalogue/blanks.ts";
import { isOffered, PRIVACY_PACK_KIND, PROMPT_KIND } from "#common/catalogue/kinds.ts";
import type { PseudonymizerPackManifest } from "#common/catalogue/manifest.ts";
import { isArtifactKind, isDwpKind } from "#common/dwp/artifactForm.ts";
import { asRecord, isRecord } from "#common/normalise.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal, refuse } from "../../../errors.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { readPlaybook } from "../../../services/artifacts/playbook.ts";
import { createReport } from "../../../services/artifacts/report.ts";
import { requireValidDocument } from "../../../services/artifacts/validate.ts";
import { parseYamlMapping, updateYaml } from "../../../services/artifacts/yaml.ts";
import { createPersonas } from "../../../services/personas.ts";
import { createPrivacyPacks } from "../../../services/privacyPacks/privacyPacks.ts";
import { createRecords } from "../../../services/records.ts";
import { installedIdOf, writeDocument } from "./documents.ts";
import { createHomes } from "./homes.ts";
import { createItems } from "./items.ts";
import type { Item } from "./listing.ts";

const SOURCE = "marketplace";
const PLACED = "marketplace-placed";
const COPY_EDITED = "copy_edited";
/** Its chats then go from the computer straight to the vendor, and the service sees none of them. */
const NOT_IN_DESKTOP = "but not in Corvane Desktop while a vendor or a local model is connected there";
/** What the user must fill in before the item means anything. A playbook takes it from the message that starts it. */
const KINDS_WITH_BLANKS = ["memory", "routine"];

export interface InstallWish {
  /** Whether a copy is replaced that its owner has changed. */
  readonly replace?: "true" | undefined;
  /** The words for the blanks, by their names. */
  readonly answers?: Readonly<Record<string, string>> | undefined;
  readonly timezone?: string | undefined;
}

/** What was installed where, to know it again. */
interface Placed {
  readonly id: string;
  readonly version: string;
  /** Of the text as it was installed, and as it then stood there. */
  readonly given: string;
  readonly kept: string;
}

/** The digest of the text that was installed tells whether its owner has changed it. An edited copy may have lost it. */
const isAsInstalled = ({ installed_digest, source_yaml }: Artifact & { installed_digest?: string }) =>
  installed_digest === sha256Hex(source_yaml);

function describeEffect({ kind, name, slug, body }: Artifact): string {
  if (kind === "persona") return `${name} is now your active persona.`;
  const trigger = kind === "playbook" ? readPlaybook(body, createReport()).trigger?.mode : undefined;
  if (kind === "playbook" && trigger !== "always")
    return `"${name}" is among your playbooks. "/capability ${slug}" in a message starts it${trigger ? ", and so does a message that fits its trigger" : ""}.`;
  if (kind === "strategy")
    return `"${name}" is among your workflows. "/capability ${slug}" in a message starts it.`;
  if (kind === "redaction-pattern")
    return `"${name}" hides what it finds from your next message on, ${NOT_IN_DESKTOP}.`;
  if (kind === "policy") return `"${name}" applies from your next message, ${NOT_IN_DESKTOP}.`;
  if (kind === "theme") return `"${name}" is among your themes, under Settings, Appearance.`;
  return `"${name}" applies from your next message${body.post_rewrite ? ", as a second pass over each answer" : ""}.`;
}

const describeReplaced = (item: Item, copy: { name: string; version: string }) =>
  `Version ${item.version} would replace your copy of "${copy.name}" ${copy.version}, and what you changed in it.`;

/** Only the web app's page can ask, and shows `replaced` alone. */
const refuseEdited = (replaced: string) =>
  refuse(409, COPY_EDITED, `${replaced} You can agree to that on the web app's Marketplace page.`, {
    replaced,
  });

function requireAnswers(items: readonly Item[], answers: InstallWish["answers"] = {}): void {
  const open = items
    .filter(({ kind }) => KINDS_WITH_BLANKS.includes(kind))
    .flatMap(({ body }) => listBlanks(body))
    .filter((name) => !answers[name]?.trim());
  const blanks = [...new Set(open)];
  if (blanks.length > 0)
    throw refuse(
      409,
      "blanks_open",
      `Install it on the web app's Marketplace page, which asks for what it needs: ${blanks.map(labelOfBlank).join(", ")}.`,
      {
        blanks,
      },
    );
}

export function createInstaller({ db, use }: ServiceContext) {
  const [items, artifacts, personas] = [use(createItems), use(createArtifacts), use(createPersonas)];
  const [privacyPacks, homes, records] = [use(createPrivacyPacks), use(createHomes), use(createRecords)];

  /** A copy of the same version stays as its owner has edited it. An unchanged one is mended: it may be of an older service. */
  function copyToLibrary(accountId: string, item: Item, { replace }: InstallWish): Artifact {
    const { slug, version, name, description, tags, yaml, body } = item;
    const document = parseYamlMapping(yaml);
    const headPath = "meta" in document ? ["meta"] : [];
    const kind = String(asRecord(document.meta ?? document).kind).trim();
    const id = installedIdOf(slug);
    const own = artifacts.findOwn(accountId, id, kind);
    const isEdited = own !== undefined && !isAsInstalled(own);
    if (isEdited && own.version === version) return own;
    if (isEdited && !replace) throw refuseEdited(describeReplaced(item, own));
    // The signature was made over the author's id.
    const source_yaml = updateYaml(yaml, [
      [[...headPath, "id"], id],
      [[...headPath, "signature"], undefined],
    ]);
    const origin = { source: SOURCE, installed_digest: sha256Hex(source_yaml) };
    if (isDwpKind(kind) || !isArtifactKind(kind))
      return artifacts.save(accountId, { ...requireValidDocument(source_yaml), ...origin });
    return artifacts.save(accountId, {
      kind,
      artifact_id: id,
      slug,
      version,
      name,
      description,
      tags,
      // Of a plain text, the document knows the key under which its kind reads it.
      body: asRecord(isRecord(body) ? body : document.body),
      source_yaml,
      ...origin,
    });
  }

  /** For a kind that has a home of its own. What is there already in this version and with these words stays. */
  function place(
    accountId: string,
    item: Item,
    { replace, answers = {}, timezone }: InstallWish,
  ): Installation {
    const { kind, slug, version, name } = item;
    const home = homes.find(kind);
    if (!home) throw new Error(`Nothing keeps items of the kind "${kind}".`);
    const body = asRecord(fillBlanks(item.body, answers));
    const yaml = writeDocument(item, body);
    const [before, given] = [records.find<Placed>(accountId, PLACED, slug), sha256Hex(yaml)];
    const present = before && home.read(accountId, before.id);
    const isThere = before !== undefined && present !== undefined;
    if (isThere && before.version === version && before.given === given)
      return { message: `You have "${name}" already.` };
    if (isThere && before.kept !== sha256Hex(present) && !replace)
      throw refuseEdited(describeReplaced(item, { name, version: before.version }));
    const { id, message } = home.add(
      accountId,
      { name, body, yaml, timezone },
      isThere ? before.id : undefined,
    );
    const kept = sha256Hex(home.read(accountId, id) ?? "");
    records.put(accountId, PLACED, { id, version, given, kept } satisfies Placed, slug);
    return { message };
  }

  function installPrivacyPack(accountId: string, { name, body }: Item): Installation {
    privacyPacks.install(accountId, body as PseudonymizerPackManifest);
    return { message: `"${name}" applies from your next message, ${NOT_IN_DESKTOP}.` };
  }

  function listMembers({ name, members = [] }: Item): Item[] {
    return members.map((slug) => {
      const member = items.find(slug);
      // A slug whose author has left can be taken by somebody else, also for a pack or an unreviewed prompt.
      if (!member?.isListed || member.kind === "pack")
        throw refuse(409, "member_gone", `"${name}" cannot be installed: its member "${slug}" is gone.`);
      return member;
    });
  }

  const isInUse = (accountId: string, { id, kind, enabled }: Artifact) =>
    kind === "persona" ? personas.getActive(accountId).id === id : enabled;

  function installDocument(accountId: string, item: Item, wish: InstallWish): Installation {
    const before = artifacts.findOwn(accountId, installedIdOf(item.slug));
    const artifact = copyToLibrary(accountId, item, wish);
    // An update is no wish to use what its user has switched off.
    if (before && before.version !== artifact.version && !isInUse(accountId, before))
      return { message: `"${artifact.name}" has its new version, and is not in use, as before.` };
    artifacts.setEnabled(artifact, true);
    if (artifact.kind === "persona") personas.activate(accountId, artifact);
    return { message: describeEffect(artifact), ...(artifact.kind === "theme" && { theme: artifact.body }) };
  }

  function installPack(accountId: string, pack: Item, wish: InstallWish): Installation {
    const edited: string[] = [];
    const effects = listMembers(pack).flatMap((member) => {
      try {
        return installOne(accountId, member, wish);
      } catch (failure) {
        if (!(failure instanceof Refusal) || failure.code !== COPY_EDITED) throw failure;
        edited.push(String(failure.fields.replaced));
        return [];
      }
    });
    // Whoever agrees replaces all of them.
    if (edited.length > 0) throw refuseEdited(edited.join(" "));
    return { ...Object.assign({}, ...effects), message: effects.map(({ message }) => message).join(" ") };
  }

  function installOne(accountId: string, item: Item, wish: InstallWish): Installation {
    if (!isOffered(item.kind))
      throw refuse(
        409,
        "kind_not_offered",
        "Nothing here acts on items of this kind, so nothing was installed.",
      );
    const installKind =
      item.kind === "pack"
        ? installPack
        : item.kind === PRIVACY_PACK_KIND
          ? installPrivacyPack
          : homes.find(item.kind)
            ? place
            : installDocument;
    const effect = installKind(accountId, item, wish);
    items.countInstall(accountId, item);
    return effect;
  }

  function install(accountId: string, item: Item, wish: InstallWish): Installation {
    requireAnswers(item.kind === "pack" ? listMembers(item) : [item], wish.answers);
    return installOne(accountId, item, wish);
  }

  /** Undefined once it has been deleted. A pack is there while all its members are. */
  function findVersion(accountId: string, { slug, kind, version, members = [] }: Item): string | undefined {
    if (kind === PROMPT_KIND) return version;
    if (kind === PRIVACY_PACK_KIND)
      return privacyPacks.list(accountId).find((pack) => pack.slug === slug)?.version;
    const home = homes.find(kind);
    if (home) {
      const placed = records.find<Placed>(accountId, PLACED, slug);
      return placed && home.read(accountId, placed.id) !== undefined ? placed.version : undefined;
    }
    if (kind !== "pack") return artifacts.findOwn(accountId, installedIdOf(slug))?.version;
    const isThere = members.every((member) => {
      const item = items.find(member);
      return item && findVersion(accountId, item) !== undefined;
    });
    return isThere ? version : undefined;
  }

  return {
    addsMemory: (item: Item): boolean =>
      (item.kind === "pack" ? listMembers(item) : [item]).some(({ kind }) => kind === "memory"),

    /** Of a pack, all members are installed or none. */
    install: (accountId: string, item: Item, wish: InstallWish = {}): Installation =>
      db.transaction(install)(accountId, item, wish),

    list: (accountId: string): { slug: string; version: string }[] =>
      items.listInstalled(accountId).flatMap((item) => {
        const version = findVersion(accountId, item);
        return version === undefined ? [] : { slug: item.slug, version };
      }),
  };
}
