/** Puts a marketplace item into an account's library, and says what it will do there. */
import type { Artifact } from "#common/api/artifacts.ts";
import type { Installation } from "#common/api/marketplace.ts";
import { isInstallable, isRunByService, PRIVACY_PACK_KIND, PROMPT_KIND } from "#common/catalogue/kinds.ts";
import type { PseudonymizerPackManifest } from "#common/catalogue/manifest.ts";
import { isArtifactKind, isDwpKind } from "#common/dwp/artifactForm.ts";
import { asRecord } from "#common/normalise.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { requireValidDocument } from "../../../services/artifacts/validate.ts";
import { parseYamlMapping, updateYaml } from "../../../services/artifacts/yaml.ts";
import { createPersonas } from "../../../services/personas.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createPrivacyPacks } from "../../../services/privacyPacks/privacyPacks.ts";
import { installedIdOf } from "./documents.ts";
import { createItems } from "./items.ts";
import type { Item } from "./listing.ts";

const SOURCE = "marketplace";

/** How a request wants a copy treated that its owner has changed. */
interface Wish {
  readonly replace?: "true" | undefined;
}

/** The digest of the text that was installed tells whether its owner has changed it. An edited copy may have lost it. */
const isAsInstalled = ({ installed_digest, source_yaml }: Artifact & { installed_digest?: string }) =>
  installed_digest === sha256Hex(source_yaml);

function describeEffect({ kind, name, slug }: Artifact): string {
  if (kind === "persona") return `${name} is now your active profile.`;
  if (kind === "playbook")
    return `"${name}" is among your playbooks. "/capability ${slug}" in a message starts it.`;
  if (kind === "strategy") return `"${name}" is among your strategies. It runs when a request names it.`;
  if (kind === "redaction-pattern") return `"${name}" hides what it finds from your next message on.`;
  if (isRunByService(kind)) return `The ${kind} "${name}" applies from your next message.`;
  return `"${name}" is among your saved pieces. This service does not run it.`;
}

export function createInstaller({ db, use }: ServiceContext) {
  const [items, artifacts, personas] = [use(createItems), use(createArtifacts), use(createPersonas)];
  const [privacyPacks, preferences] = [use(createPrivacyPacks), use(createPreferences)];

  /** A copy of the same version stays as its owner has edited it. */
  function copyToLibrary(
    accountId: string,
    { slug, version, name, description, tags, yaml, body }: Item,
    { replace }: Wish,
  ): Artifact {
    const document = parseYamlMapping(yaml);
    const headPath = "meta" in document ? ["meta"] : [];
    const kind = String(asRecord(document.meta ?? document).kind).trim();
    const id = installedIdOf(slug);
    const own = artifacts.findOwn(accountId, id, kind);
    if (own?.version === version) return own;
    if (own && !replace && !isAsInstalled(own))
      throw refuse(
        409,
        "copy_edited",
        `Version ${version} would replace your copy of "${own.name}" ${own.version}, and what you changed in it.`,
      );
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
      body: asRecord(body),
      source_yaml,
      ...origin,
    });
  }

  function installPrivacyPack(accountId: string, { name, body }: Item): string {
    privacyPacks.install(accountId, body as PseudonymizerPackManifest);
    return preferences.get(accountId).pseudonymizer_mode === "strict"
      ? `"${name}" applies from your next message.`
      : `"${name}" is installed. It applies once you set redaction to Strict in the settings.`;
  }

  function installMembers(accountId: string, { name, members = [] }: Item, wish: Wish): string {
    return members
      .map((slug) => {
        const member = items.find(slug);
        // A slug whose author has left can be taken by somebody else, also for a pack or an unreviewed prompt.
        if (!member?.isListed || member.kind === "pack")
          throw refuse(409, "member_gone", `"${name}" cannot be installed: its member "${slug}" is gone.`);
        return install(accountId, member, wish).message;
      })
      .join(" ");
  }

  function installDocument(accountId: string, item: Item, wish: Wish): string {
    const artifact = copyToLibrary(accountId, item, wish);
    artifacts.setEnabled(artifact, true);
    if (artifact.kind === "persona") personas.activate(accountId, artifact);
    return describeEffect(artifact);
  }

  function install(accountId: string, item: Item, wish: Wish): Installation {
    if (!isInstallable(item.kind))
      throw refuse(
        409,
        "kind_not_run",
        "This service does not run items of this kind, so nothing was installed.",
      );
    const installKind =
      item.kind === "pack"
        ? installMembers
        : item.kind === PRIVACY_PACK_KIND
          ? installPrivacyPack
          : installDocument;
    const message = installKind(accountId, item, wish);
    items.countInstall(accountId, item);
    return { runs: isRunByService(item.kind), message };
  }

  /** Undefined once it has been deleted from the library. A pack is there while all its members are. */
  function findVersion(accountId: string, { slug, kind, version, members = [] }: Item): string | undefined {
    if (kind === PROMPT_KIND) return version;
    if (kind === PRIVACY_PACK_KIND)
      return privacyPacks.list(accountId).find((pack) => pack.slug === slug)?.version;
    if (kind !== "pack") return artifacts.findOwn(accountId, installedIdOf(slug))?.version;
    const isThere = members.every((member) => {
      const item = items.find(member);
      return item && findVersion(accountId, item) !== undefined;
    });
    return isThere ? version : undefined;
  }

  return {
    /** Of a pack, all members are installed or none. */
    install: (accountId: string, item: Item, wish: Wish = {}): Installation =>
      db.transaction(install)(accountId, item, wish),

    list: (accountId: string): { slug: string; version: string }[] =>
      items.listInstalled(accountId).flatMap((item) => {
        const version = findVersion(accountId, item);
        return version === undefined ? [] : { slug: item.slug, version };
      }),
  };
}
