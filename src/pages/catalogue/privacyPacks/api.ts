/** The requests for privacy packs. The YAML library loads when a manifest is first read or written. */
import type { marketplaceApi } from "#common/api/marketplace.ts";
import type { privacyPacksApi } from "#common/api/privacyPacks.ts";
import type { PseudonymizerPackManifest, PseudonymizerPattern } from "#common/catalogue/manifest.ts";
import { escapeUnprintable } from "#common/dwp/yamlText.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";

/**
 * One typed client covers both the marketplace and the privacy pack endpoints, and most functions
 * here are a single request through it. Manifests cross this module in two directions:
 * loadPatterns fetches YAML and parses it, while writeManifest turns a manifest object into YAML
 * text. Validating and signing send the object itself and leave the work to the service.
 */
const call = clientFor<typeof privacyPacksApi & typeof marketplaceApi>();

export const listInstalledPacks = async () => (await call("GET /v1/pseudonymize/packs/installed")).packs;
export const installPack = (slug: string, version: string) =>
  call("POST /v1/pseudonymize/packs/:slug/install", { params: { slug }, body: { version } });
export const uninstallPack = (slug: string) =>
  call("DELETE /v1/pseudonymize/packs/:slug", { params: { slug } });
export const testPack = (slug: string, text: string) =>
  call("POST /v1/pseudonymize/packs/:slug/test", { params: { slug }, body: { text } });

/** The service has checked the manifest before it was published. */
export async function loadPatterns(slug: string, version: string): Promise<readonly PseudonymizerPattern[]> {
  // The request and the library load start together, so neither waits for the other. If either
  // fails, the whole call rejects.
  const [{ yaml }, { parse }] = await Promise.all([
    call("GET /v1/marketplace/items/:slug/:version/yaml", { params: { slug, version } }),
    import("yaml"),
  ]);
  // The cast checks nothing at run time; the shape rests on the check made before publishing.
  return (parse(yaml) as PseudonymizerPackManifest).patterns;
}

export const generatePublishingKey = async () =>
  (await call("POST /v1/pseudonymize/keys/generate", { body: { confirmed: true } })).private_key_base64;
export const validateManifest = (manifest: PseudonymizerPackManifest) =>
  call("POST /v1/pseudonymize/packs/validate-manifest", { body: { manifest } });
/**
 * Signing happens on the service, so the private key travels in the request body along with the
 * manifest.
 */
export const signManifest = (manifest: PseudonymizerPackManifest, private_key_base64: string) =>
  call("POST /v1/pseudonymize/packs/sign-manifest", {
    body: { manifest: { ...manifest }, private_key_base64 },
  });

/** Every text is quoted: many readers take a plain off, yes or 12:30 for something else. */
export async function writeManifest(manifest: PseudonymizerPackManifest): Promise<string> {
  const { stringify } = await import("yaml");
  // Escaping runs on the finished text. A line width of 0 turns folding off, so a long expression
  // stays on one line.
  return escapeUnprintable(
    stringify(manifest, {
      defaultStringType: "QUOTE_DOUBLE",
      defaultKeyType: "PLAIN",
      doubleQuotedAsJSON: true,
      lineWidth: 0,
    }),
  );
}
