/** The privacy packs that an account has installed. Each is a copy: what its author does later changes nothing here. */
import type { PseudonymizerPackManifest } from "#common/catalogue/manifest.ts";
import type { Detector } from "#common/redaction/detectors.ts";
import type { PseudonymMode } from "#common/redaction/pseudonyms.ts";
import type { ServiceContext } from "../../context.ts";
import { notFound, refuse } from "../../errors.ts";
import { createRateLimits } from "../rateLimits.ts";
import { createRecords } from "../records.ts";
import type { Wanted } from "../userPatterns.ts";
import { compilePackPattern, createPackDetectors } from "./detectors.ts";

const KIND = "privacy-pack";
const MAX_INSTALLED = 20;

export function createPrivacyPacks({ use }: ServiceContext) {
  const [records, limits] = [use(createRecords), use(createRateLimits)];
  const list = (accountId: string) => records.list<PseudonymizerPackManifest>(accountId, KIND);
  return {
    list,
    install(accountId: string, manifest: PseudonymizerPackManifest): void {
      if (list(accountId).filter(({ slug }) => slug !== manifest.slug).length >= MAX_INSTALLED)
        throw refuse(409, "too_many_packs", `At most ${MAX_INSTALLED} privacy packs can be installed.`);
      records.put(accountId, KIND, manifest, manifest.slug);
    },
    uninstall(accountId: string, slug: string): void {
      if (!records.remove(accountId, KIND, slug)) throw notFound("This pack is not installed.");
    },
    /** For one turn. Who installs a pack counts on it, so only a message that is sent as written goes without. */
    listDetectors: (accountId: string, mode: PseudonymMode): Detector[] =>
      mode === "off"
        ? []
        : createPackDetectors(list(accountId), mode, (search) => limits.takeTime(accountId, search)),
    /** What those detectors will look for. */
    listSearches: (accountId: string, mode: PseudonymMode): Wanted[] =>
      mode === "off"
        ? []
        : list(accountId).flatMap(({ patterns }) =>
            patterns.map((pattern) => compilePackPattern(pattern).wanted),
          ),
  };
}
