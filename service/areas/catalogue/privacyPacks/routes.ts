/** Installing and trying privacy packs, and the steps before one is published. */
import { privacyPacksApi } from "#common/api/privacyPacks.ts";
import { PRIVACY_PACK_KIND } from "#common/catalogue/kinds.ts";
import type { PseudonymizerPackManifest } from "#common/catalogue/manifest.ts";
import { createPseudonyms, replaceSpans } from "#common/redaction/pseudonyms.ts";
import { defineRoutes } from "../../../routes.ts";
import { createHeavyWork } from "../../../services/heavyWork/heavyWork.ts";
import { createPackDetectors } from "../../../services/privacyPacks/detectors.ts";
import { createPrivacyPacks } from "../../../services/privacyPacks/privacyPacks.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createInstaller } from "../marketplace/installer.ts";
import { createItems } from "../marketplace/items.ts";
import { createSignatures } from "../marketplace/signatures.ts";
import { readManifest } from "./readManifest.ts";

const CHECKS_PER_MINUTE = 20;

export default defineRoutes(privacyPacksApi, ({ use }) => {
  const [packs, items, installer] = [use(createPrivacyPacks), use(createItems), use(createInstaller)];
  const [signatures, limits, heavyWork] = [
    use(createSignatures),
    use(createRateLimits),
    use(createHeavyWork),
  ];
  return {
    "GET /v1/pseudonymize/packs/installed": ({ account }) => ({
      packs: packs.list(account.id).map(({ slug, name, version }) => ({ slug, name, version })),
    }),
    "POST /v1/pseudonymize/packs/:slug/install": ({ account, params, body }) =>
      installer.install(account.id, items.get({ ...params, ...body, kind: PRIVACY_PACK_KIND })),
    "DELETE /v1/pseudonymize/packs/:slug": ({ account, params }) => {
      packs.uninstall(account.id, params.slug);
      return {};
    },
    "POST /v1/pseudonymize/packs/:slug/test": async ({ account, params, body: { text } }) => {
      const manifest = items.get({ ...params, kind: PRIVACY_PACK_KIND }).body as PseudonymizerPackManifest;
      limits.take(`pack check ${account.id}`, CHECKS_PER_MINUTE);
      const started = performance.now();
      const pseudonyms = createPseudonyms("off", createPackDetectors([manifest], "off").detectors);
      const spans = await heavyWork.runSearches(account.id, () => pseudonyms.spans(text));
      return {
        spans_redacted: spans.length,
        latency_ms: Math.round(performance.now() - started),
        redacted_text: replaceSpans(text, spans),
      };
    },
    "POST /v1/pseudonymize/packs/validate-manifest": ({ account, body }) => {
      limits.take(`pack check ${account.id}`, CHECKS_PER_MINUTE);
      const { errors } = readManifest(body.manifest);
      return { valid: errors.length === 0, errors };
    },
    "POST /v1/pseudonymize/keys/generate": ({ account }) => signatures.generateKey(account.id),
    "POST /v1/pseudonymize/packs/sign-manifest": ({ account, body }) => {
      const signature = signatures.sign(account.id, body.manifest, body.private_key_base64);
      return signature
        ? { signature }
        : { error: "That is not a publishing key. Paste yours, or generate one." };
    },
  };
});
