/**
 * Data-loss prevention: the administrators' one profile, applied to every account's turns once it is saved. Built-in
 * findings and names get pseudonyms, which come back in the answer. Custom findings are replaced for good.
 */
import type { DlpProfile } from "#common/api/admin/dlp.ts";
import type { PseudonymSpan } from "#common/redaction/pseudonyms.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { badRequest, Refusal, refuse } from "../errors.ts";
import { createEncryption } from "./encryption.ts";
import { compileRules, createGuardedPseudonyms, tooSlow } from "./guardedPseudonyms.ts";
import { createNameFinder } from "./names/nameFinder.ts";

export const DEFAULT_DLP_PROFILE: DlpProfile = { tiers: ["regex"], customPatterns: [], customDenylist: [] };

/** The model reads some 20,000 characters in a second, in a thread of its own. */
const NAME_LIMIT_MS = 30_000;

const noNames = () =>
  refuse(
    503,
    "dlp_unavailable",
    "Names could not be looked for, so nothing was sent. An administrator can switch that off.",
  );

/** The profile at work in one turn. */
export interface TurnProfile {
  readonly profile: DlpProfile | undefined;
  /** The words that `learnNames` has found so far, with their group. */
  readonly names: ReadonlyMap<string, string>;
  /** Must have read every text before it is screened. Does nothing while the semantic tier is off. */
  learnNames(listTexts: () => readonly string[]): Promise<void>;
}

export function createDlp({ db, log, use }: ServiceContext) {
  const [encryption, nameFinder] = [use(createEncryption), use(createNameFinder)];
  migrate(db, "dlp", [
    "CREATE TABLE dlp_profile (key INTEGER PRIMARY KEY CHECK (key = 1), profile BLOB NOT NULL) STRICT",
  ]);
  const select = db.prepare<[], Buffer>("SELECT profile FROM dlp_profile").pluck();
  const put = db.prepare("INSERT OR REPLACE INTO dlp_profile VALUES (1, ?)");

  function find(): DlpProfile | undefined {
    const sealed = select.get();
    return sealed && JSON.parse(encryption.decryptShared(sealed));
  }

  function open(profile: DlpProfile | undefined): TurnProfile {
    const names = new Map<string, string>();
    let remainingMs = NAME_LIMIT_MS;

    async function learnNames(listTexts: () => readonly string[]): Promise<void> {
      if (!profile?.tiers.includes("semantic")) return;
      if (!nameFinder.isAvailable()) throw noNames();
      for (const text of listTexts()) {
        let since = performance.now();
        try {
          for await (const found of nameFinder.find(text)) {
            for (const { group, word } of found) names.set(word, group);
            remainingMs -= performance.now() - since;
            since = performance.now();
            if (remainingMs < 0) throw tooSlow();
          }
        } catch (failure) {
          if (failure instanceof Refusal) throw failure;
          log(`Names could not be looked for: ${failure}`);
          throw noNames();
        }
      }
    }
    return { profile, names, learnNames };
  }

  return {
    find,
    /** Refuses patterns that could not be run. The deny list is itself a secret, so the profile is encrypted. */
    save(profile: DlpProfile): void {
      if (profile.tiers.includes("semantic") && !nameFinder.isAvailable())
        throw badRequest("The semantic tier is not available on this service.");
      compileRules(profile);
      put.run(encryption.encryptShared(JSON.stringify(profile)));
    },
    findsNames: nameFinder.isAvailable,
    openTurn: () => open(find()),
    /** What the profile alone finds; before the first save, what the default one would. */
    async preview(text: string): Promise<PseudonymSpan[]> {
      const { learnNames, ...opened } = open(find() ?? DEFAULT_DLP_PROFILE);
      await learnNames(() => [text]);
      return createGuardedPseudonyms({ ...opened, mode: "off", extraDetectors: [] }).spans(text);
    },
  };
}
