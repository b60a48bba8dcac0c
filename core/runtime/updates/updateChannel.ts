/** Where a build looks for its successors, and what a manifest must say to be believed there. */

import { isRecord } from "#common/normalise.ts";
import { settings } from "#node/settings.ts";

/**
 * The addresses below are joined as plain text: `productSite` must not end with a slash, and the
 * internal feed must.
 */
const { productSite, repository, internalFeed: INTERNAL_FEED_BASE } = settings.releases;

/**
 * 512 MiB, or 512 × 1,048,576. It limits the size a manifest may state and the length a server may
 * announce.
 */
export const MAX_ARTIFACT_BYTES = 536_870_912;

export interface UpdateChannelRule {
  manifestUrl: string;
  feedUrl: string;
  status: string;
  acceptsInstaller: (url: URL, version: string) => boolean;
}

const siteHost = new URL(productSite).host;

/**
 * `satisfies` checks each rule but keeps the literal keys, from which `UpdateChannel` is derived.
 * A new entry here extends that type by itself.
 */
export const UPDATE_CHANNELS = {
  stable: {
    manifestUrl: `${productSite}/releases/desktop-stable.json`,
    feedUrl: `${productSite}/releases/`,
    status: "published",
    // The URL has been parsed by now, so `..` segments are already resolved and the host is in
    // lower case. Hosts must match as a whole, including a port.
    acceptsInstaller: ({ host, pathname }) =>
      (host === repository.host && pathname.startsWith(`/${repository.path}/releases/download/v`)) ||
      ([siteHost, `www.${siteHost}`].includes(host) && pathname.startsWith("/releases/download/v")),
  },
  internal: {
    manifestUrl: `${INTERNAL_FEED_BASE}desktop-internal.json`,
    feedUrl: INTERNAL_FEED_BASE,
    status: "internal",
    // The slash after the version matters: without it, the prefix for 1.4.0 would also match the
    // folder of 1.4.0-rc.1.
    acceptsInstaller: (url, version) => url.href.startsWith(`${INTERNAL_FEED_BASE}v${version}/`),
  },
} satisfies Record<string, UpdateChannelRule>;

export type UpdateChannel = keyof typeof UPDATE_CHANNELS;

export const UPDATE_CHANNEL: UpdateChannel = "internal";

/** The only failures whose reason the window may read. */
export class UpdateError extends Error {
  override readonly name = "UpdateError";
  readonly code: string;
  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

export interface UpdateManifest {
  version: string;
  artifact: { bytes: number; sha256: string; url: string; filename: string };
}

/**
 * Accepts 1.4.0 and 1.4.0-rc.1, but neither v1.4.0 nor 1.4. It leaves no room for slashes, which
 * matters because the version becomes a folder name during the download.
 */
const VERSION = /^\d+\.\d+\.\d+(?:[-+][A-Za-z0-9.-]+)?$/;

/** Raises an error whose `code` names the first rule that the manifest breaks. */
export function validateManifest(manifest: unknown, channel: UpdateChannel): UpdateManifest {
  const rule: UpdateChannelRule = UPDATE_CHANNELS[channel];
  // Throws at the first broken rule, so the order of the calls decides which reason is reported.
  // The compiler learns nothing from it about the types, hence the casts further down.
  const must = (holds: boolean, reason: string): void => {
    if (!holds) throw new UpdateError(reason);
  };
  // Anything that isn't an object is treated as an empty one and fails the next rule as
  // `invalid-manifest`.
  const fields = isRecord(manifest) ? manifest : {};
  const { product, status, version } = fields;
  // The channel is compared as well, so a correctly signed manifest of one channel isn't accepted
  // on another.
  const named = product === "corvane-desktop" && fields.channel === channel && status === rule.status;
  must(named, "invalid-manifest");
  must(typeof version === "string" && VERSION.test(version), "invalid-version");

  const artifact = isRecord(fields.artifact) ? fields.artifact : {};
  const { kind, platform, architecture, bytes, sha256, url, filename } = artifact;
  const fits = kind === "nsis-installer" && platform === "windows" && architecture === "x64";
  must(fits, "invalid-artifact");
  const sized =
    Number.isSafeInteger(bytes) && (bytes as number) >= 1 && (bytes as number) <= MAX_ARTIFACT_BYTES;
  must(sized, "invalid-artifact-size");
  // Upper case only, because the computed checksums are in upper case and compared as text.
  must(typeof sha256 === "string" && /^[0-9A-F]{64}$/.test(sha256), "invalid-artifact-checksum");

  const address = new URL(url as string);
  const plain = !address.username && !address.password && !address.search && !address.hash;
  const reachable = address.protocol === "https:" && plain;
  must(reachable && rule.acceptsInstaller(address, version as string), "invalid-artifact-url");
  return { version, artifact: { bytes, sha256, url, filename } } as UpdateManifest;
}

/** Suffixes don't count: 1.4.0-rc.1 equals 1.4.0. */
export function compareVersions(left: string, right: string): number {
  // 1.4.0-rc.1 is cut to 1.4.0 and becomes [1, 4, 0]. Comparing numbers instead of text puts
  // 1.10.0 above 1.9.3.
  const numbers = (version: string) => (version.split(/[-+]/, 1)[0] ?? "").split(".").map(Number);
  const [a, b] = [numbers(left), numbers(right)];
  for (let at = 0; at < 3; at += 1) {
    const difference = (a[at] ?? 0) - (b[at] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  return 0;
}
