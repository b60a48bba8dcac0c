/** The privacy packs that an account has installed. Each is a copy: what its author does later changes nothing here. */
import type { PseudonymizerPackManifest } from "#common/catalogue/manifest.ts";
import type { ServiceContext } from "../../context.ts";
import { notFound, refuse } from "../../errors.ts";
import { createRecords } from "../records.ts";

const KIND = "privacy-pack";
const MAX_INSTALLED = 20;

/**
 * Keeps the manifests as records of the account, keyed by slug, so a pack is installed at most
 * once.
 */
export function createPrivacyPacks({ use }: ServiceContext) {
  const records = use(createRecords);
  const list = (accountId: string) => records.list<PseudonymizerPackManifest>(accountId, KIND);
  return {
    list,
    install(accountId: string, manifest: PseudonymizerPackManifest): void {
      // The pack's own slug is not counted: with 20 installed, a newer copy of one sees 19 others
      // and passes, while a new slug sees 20 and gets 409.
      if (list(accountId).filter(({ slug }) => slug !== manifest.slug).length >= MAX_INSTALLED)
        throw refuse(409, "too_many_packs", `At most ${MAX_INSTALLED} privacy packs can be installed.`);
      records.put(accountId, KIND, manifest, manifest.slug);
    },
    uninstall(accountId: string, slug: string): void {
      // Nothing removed means that no such pack was there, which the caller learns as an error.
      if (!records.remove(accountId, KIND, slug)) throw notFound("This pack is not installed.");
    },
  };
}
