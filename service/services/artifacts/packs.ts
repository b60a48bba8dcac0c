/** Packs: the built-in ones, which install copies of their members, and an account's own, which switch theirs on. */

import type { Artifact } from "#common/api/artifacts.ts";
import type { Pack } from "#common/api/rules.ts";
import { defaultForm, formToArtifactBody, slugify } from "#common/dwp/artifactForm.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import { asRecord, capList, oneOf, textList } from "#common/normalise.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { forbidden, notFound, refuse } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import type { Account } from "../accounts.ts";
import { createPersonas } from "../personas.ts";
import { createArtifacts, type NewArtifact } from "./artifacts.ts";
import { BUILT_IN_ARTIFACTS } from "./builtIn.ts";
import { BUILT_IN_PACKS, type BuiltInPack } from "./builtInPacks.ts";

/** A restricted pack without a disclaimer could never be installed. */
const OWN_DISCLAIMER = "You marked this pack as restricted.";

/**
 * Goes through BUILT_IN_ARTIFACTS rather than through `members`, so the copies come in the order
 * of that list, and a member slug that matches none of them drops out without an error. The result
 * is what installMember saves and what countMembers counts.
 */
function listMembers({ members, persona }: BuiltInPack): NewArtifact[] {
  const copies = BUILT_IN_ARTIFACTS.filter(({ slug }) => members.includes(slug));
  if (!persona) return copies;
  // One slug goes into both the id and the new artifact. In the spread below, the pack's persona
  // overrides the default form, and the id comes last so that neither of the two can replace it.
  const slug = slugify(persona.name);
  const form = { ...defaultForm("persona"), ...persona, id: `@driftwell/${slug}` };
  const { id: artifact_id, name, version, description } = form;
  const [body, source_yaml] = [formToArtifactBody("persona", form), formToYaml("persona", form)];
  return [
    ...copies,
    { kind: "persona", artifact_id, slug, name, version, description, tags: [], body, source_yaml },
  ];
}

function countMembers(members: readonly { kind: string }[]) {
  const count = (wanted: string) => members.filter(({ kind }) => kind === wanted).length;
  return {
    persona_count: count("persona"),
    policy_count: count("policy"),
    guideline_count: count("guideline"),
  };
}

interface Ref {
  readonly kind: string;
  readonly id: string;
  readonly slug: string;
}

/**
 * A missing id becomes an empty text, which resolveRefs takes as a sign to skip the search by id
 * and go straight to the slug.
 */
const listRefs = ({ body }: Artifact): Ref[] =>
  capList(body.artifact_refs, 200, (entry) => {
    const { kind, id, slug } = asRecord(entry);
    return { kind: String(kind), id: id ? String(id) : "", slug: String(slug) };
  });

export function createRulePacks({ db, use }: ServiceContext) {
  const [artifacts, personas] = [use(createArtifacts), use(createPersonas)];
  // The table must exist before the statements below are prepared, since SQLite compiles them
  // against it.
  migrate(db, "rule-packs", [
    `CREATE TABLE rule_pack_installs (
      pack_id TEXT NOT NULL, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, PRIMARY KEY (pack_id, account_id)
    ) STRICT, WITHOUT ROWID`,
  ]);
  const countInstalls = db
    .prepare<[string], number>("SELECT count(*) FROM rule_pack_installs WHERE pack_id = ?")
    .pluck();
  // The primary key is the pair of pack and account, so installing a pack a second time adds no
  // row and leaves its install_count as it was.
  const insertInstall = db.prepare("INSERT OR IGNORE INTO rule_pack_installs VALUES (?, ?)");
  const selectInstalled = db
    .prepare<[string], string>("SELECT pack_id FROM rule_pack_installs WHERE account_id = ?")
    .pluck();
  use(createAccountExport).add((accountId) => ({ installed_packs: selectInstalled.all(accountId) }));

  /** What is gone is passed over. A pack can name the same hundreds of times. */
  const resolveRefs = (accountId: string, pack: Artifact): Artifact[] => {
    // The key joins kind, id and slug, so identical references collapse into one entry. The value
    // is a function, not a result, so that the database is asked once per distinct reference. The
    // search tries the id, then the slug, then the slug taken as an id.
    const found = new Map(
      listRefs(pack).map(({ kind, id, slug }) => [
        `${kind} ${id} ${slug}`,
        () =>
          (id ? artifacts.find(accountId, id, kind) : undefined) ??
          artifacts.findBySlug(accountId, kind, slug) ??
          artifacts.find(accountId, slug, kind),
      ]),
    );
    // A search that finds nothing gives an empty list, which flatMap removes.
    return [...found.values()].flatMap((find) => find() ?? []);
  };

  /** Tells which references lead to something, for many packs at once. */
  function createRefTest(accountId: string): (ref: Ref) => boolean {
    // The names are read once and kept in two sets, so testing a reference needs no further query.
    const names = artifacts.listNames(accountId);
    const ids = new Set(
      names.flatMap(({ kind, id, artifact_id }) => [`${kind} ${id}`, `${kind} ${artifact_id}`]),
    );
    const slugs = new Set(names.map(({ kind, slug }) => `${kind} ${slug}`));
    // Accepts the same three ways to a member as resolveRefs: by id, by slug, and by the slug
    // taken as an id. A change to one of the two must be made in the other, or the counts shown
    // for a pack no longer fit what an install finds.
    return ({ kind, id, slug }) =>
      ids.has(`${kind} ${id}`) || slugs.has(`${kind} ${slug}`) || ids.has(`${kind} ${slug}`);
  }

  function describeBuiltIn(pack: BuiltInPack): Pack {
    // The members and the persona are taken out here so that they do not reach the answer. The
    // defaults stand before `fields`, so a pack's own tier or child block wins, while the counts
    // stand after it and are computed afresh.
    const { members: _, persona: __, ...fields } = pack;
    return {
      safety_tier: "safe",
      family_child_blocked: false,
      ...fields,
      ...countMembers(listMembers(pack)),
      install_count: countInstalls.get(pack.id) ?? 0,
    };
  }

  function describeOwn(pack: Artifact, isThere: (ref: Ref) => boolean): Pack {
    // A tier other than caution or restricted, or none, reads as safe.
    const safety_tier = oneOf(pack.body.safety_tier, ["caution", "restricted"], "safe" as const);
    return {
      id: pack.id,
      name: pack.name || pack.slug,
      description: pack.description,
      profile_tags: textList(pack.body.tags, 50, 100),
      safety_tier,
      ...(safety_tier === "restricted" && { restricted_disclaimer: OWN_DISCLAIMER }),
      family_child_blocked: false,
      ...countMembers(listRefs(pack).filter(isThere)),
      install_count: countInstalls.get(pack.id) ?? 0,
    };
  }

  function list(accountId: string): Pack[] {
    // The test is made once and shared by the account's packs, instead of reading the names again
    // for each.
    const isThere = createRefTest(accountId);
    const own = artifacts.list(accountId, "pack").map((pack) => describeOwn(pack, isThere));
    return [...BUILT_IN_PACKS.map(describeBuiltIn), ...own];
  }
  // Built-in packs come first in the list, so one of them wins if an own pack had the same id.
  const find = (accountId: string, id: string) => list(accountId).find((pack) => pack.id === id);

  /** What the account has of a member already stays as it is, and is switched on. */
  function installMember(accountId: string, member: NewArtifact, source: string): Artifact {
    // An artifact that the account already owns is not saved over, so its edits survive the
    // install. Otherwise a copy is saved with the pack's id as its `source`.
    const own = artifacts.findOwn(accountId, member.artifact_id ?? member.slug, member.kind);
    if (own) artifacts.setEnabled(own, true);
    const artifact = own ?? artifacts.save(accountId, { ...member, source });
    // A pack names its persona as what answers from now on.
    if (artifact.kind === "persona") personas.activate(accountId, artifact);
    return artifact;
  }

  return {
    list,
    find,

    /** Checks the account's age and acknowledgement. All members are installed, or none. Answers them. */
    install({ id: accountId, is_child }: Account, id: string, isAcknowledged: boolean): Artifact[] {
      // The checks run before anything is written, so a refused install leaves no trace.
      const pack = find(accountId, id);
      if (!pack) throw notFound("There is no such pack.");
      if (pack.family_child_blocked && is_child)
        throw forbidden("This pack is not available for child accounts.");
      if (pack.safety_tier === "restricted" && !isAcknowledged)
        throw refuse(
          409,
          "acknowledgement_required",
          "This pack is restricted. Acknowledge its disclaimer first.",
        );
      // The pack found above is a description without its members, so the built-in pack is looked
      // up again. For an own pack, the references are resolved instead, after `admit` has let the
      // account read it.
      const builtIn = BUILT_IN_PACKS.find((offered) => offered.id === id);
      const members = builtIn
        ? listMembers(builtIn)
        : resolveRefs(accountId, artifacts.admit(accountId, id, "pack", "read"));
      // If saving one member throws, the transaction rolls back the install row and the members
      // before it.
      return db.transaction(() => {
        insertInstall.run(id, accountId);
        return members.map((member) => installMember(accountId, member, id));
      })();
    },
  };
}
