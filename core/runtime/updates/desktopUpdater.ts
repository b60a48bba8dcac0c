/**
 * Finds, fetches and starts a newer release. Nothing in a manifest is believed before its signature has been
 * verified, and no installer runs that differs from what the manifest names. Nothing happens by itself.
 */
import { createHash, createPublicKey, type KeyObject, randomUUID, verify } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join, win32 } from "node:path";
import { sharePending } from "#node/queue.ts";
import type { Result } from "../../bridge/contract.ts";
import { startQuietly } from "../../shared/child.ts";
import { currentFetch } from "../../shared/currentFetch.ts";
import {
  compareVersions,
  MAX_ARTIFACT_BYTES,
  UPDATE_CHANNELS,
  type UpdateChannel,
  UpdateError,
  type UpdateManifest,
  validateManifest,
} from "./updateChannel.ts";
import { UPDATE_PUBLIC_KEYS } from "./updateSigningKey.ts";

/**
 * Bounds the signature file as well as the manifest, because both are read through `readBody`.
 */
const MAX_MANIFEST_BYTES = 262_144;
const SIGNATURE_INVALID = "UPDATE_SIGNATURE_INVALID";
/**
 * Covers the updater's check and its download together. When it runs out, `download` goes on to
 * the full installer.
 */
const DIFFERENTIAL_LIMIT_MS = 15 * 60_000;

export const INSTALLER_ARGS = ["/S", "--updated", "--force-run"];

type CheckStatus = Result<"system.checkForUpdate">;
type DownloadStatus = Result<"system.downloadUpdate">;
type InstallStatus = Result<"system.installUpdate">;

/** The platform's updater that fetches only the changed parts of an installer. */
export interface DifferentialUpdater {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  allowDowngrade: boolean;
  setFeedURL(feed: { provider: "generic"; url: string }): void;
  checkForUpdates(): Promise<unknown>;
  downloadUpdate(): Promise<unknown>;
  quitAndInstall(isSilent: boolean, isForceRunAfter: boolean): void;
  /**
   * A parameter of type `never` lets listeners with different report types fit both signatures, as
   * `done` and `failed` do in `fetchChanges`.
   */
  on(event: "update-downloaded" | "error", listener: (report: never) => void): unknown;
  removeListener(event: "update-downloaded" | "error", listener: (report: never) => void): unknown;
}

export interface DesktopUpdaterOptions {
  appVersion?: string;
  platform?: string;
  arch?: string;
  packaged?: boolean;
  channel?: UpdateChannel;
  manifestUrl?: string;
  feedUrl?: string;
  tempRoot?: string;
  fetchImpl?: typeof fetch;
  launchInstaller?: (file: string) => Promise<void>;
  quit?: () => void;
  autoUpdaterFactory?: () => DifferentialUpdater | undefined | Promise<DifferentialUpdater | undefined>;
  publicKeys?: readonly string[];
  storeManaged?: boolean;
}

/**
 * Only an `UpdateError` passes its own code on. Whatever else was thrown, such as a file system
 * error, is replaced by the caller's fallback, so its text doesn't reach the answer.
 */
const reasonOf = (failure: unknown, fallback: string) =>
  failure instanceof UpdateError ? failure.code : fallback;

/**
 * Whatever keeps the process from starting comes out as `install-failed`, which `install` hands on
 * as its reason.
 */
export async function launchInstallerProcess(file: string): Promise<void> {
  await startQuietly(file, INSTALLER_ARGS, { detached: true }).catch(() => {
    throw new UpdateError("install-failed");
  });
}

/**
 * Counts the bytes that really arrive instead of relying on a length header, and gives up with the
 * caller's reason before the part that crosses the limit is stored. A response without a body
 * yields an empty buffer.
 */
async function readBody(response: Response, tooLarge: string): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of response.body ?? []) {
    size += part.byteLength;
    if (size > MAX_MANIFEST_BYTES) throw new UpdateError(tooLarge);
    parts.push(part);
  }
  return Buffer.concat(parts);
}

/**
 * An unreadable key gives undefined instead of an exception, so that `isSigned` can go on to the
 * next key in the list.
 */
function parseKey(pem: string): KeyObject | undefined {
  try {
    return createPublicKey(pem);
  } catch {
    return undefined;
  }
}

/**
 * Expects the signature as Base64 text around the exact bytes received. An Ed25519 signature has
 * 64 bytes, which makes 88 characters with padding. The pattern comes first because `Buffer.from`
 * skips characters that aren't Base64 instead of refusing them.
 */
function isSigned(bytes: Buffer, signatureText: string, publicKeys: readonly string[]): boolean {
  const text = signatureText.trim();
  if (text.length > 256 || !/^[A-Za-z0-9+/]+={0,2}$/.test(text)) return false;
  const signature = Buffer.from(text, "base64");
  if (signature.length !== 64) return false;
  // One matching key is enough, so an old and a new key can be accepted side by side. An empty
  // list accepts nothing.
  return publicKeys.some((pem) => {
    const key = parseKey(pem);
    // Ed25519 does its own hashing, hence the null algorithm. With null the key's type decides the
    // scheme, so the type is checked first.
    return key?.asymmetricKeyType === "ed25519" && verify(null, bytes, key, signature);
  });
}

/**
 * Reads the file as a stream, since an installer may have hundreds of megabytes. The result is in
 * upper case because the manifest's checksum is, and the two are compared as plain text.
 */
async function sha256Of(file: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const part of createReadStream(file)) hash.update(part);
  return hash.digest("hex").toUpperCase();
}

/**
 * The three returned functions share `candidate` and `downloaded`: `check` sets the first,
 * `download` turns it into the second, and `install` uses that up. `download` runs a check itself
 * if there is no candidate, but `install` never downloads.
 */
export function createDesktopUpdateProvider(options: DesktopUpdaterOptions = {}) {
  // The addresses use `||`, so an environment variable that is set but empty still falls back to
  // the channel's address. A manifest from a replaced address passes through the same signature
  // and channel checks.
  const {
    appVersion = "0.0.0",
    platform = process.platform,
    arch = process.arch,
    packaged = true,
    channel = "stable",
    manifestUrl = process.env.CORVANE_DESKTOP_UPDATE_MANIFEST_URL || UPDATE_CHANNELS[channel].manifestUrl,
    feedUrl = process.env.CORVANE_DESKTOP_UPDATE_FEED_URL || UPDATE_CHANNELS[channel].feedUrl,
    tempRoot = join(tmpdir(), "corvane-desktop-updates"),
    fetchImpl = currentFetch,
    launchInstaller = launchInstallerProcess,
    quit = () => {},
    autoUpdaterFactory,
    publicKeys = UPDATE_PUBLIC_KEYS,
    storeManaged = false,
  } = options;
  const windows = { platform: "windows", arch: "x64" };
  let candidate: UpdateManifest | undefined;
  // `via` records which route fetched the file, because `install` has to start each kind
  // differently.
  let downloaded: { path: string; version: string; via: "differential" | "full" } | undefined;

  // Translates only a failed request. An HTTP error status still resolves, so callers have to look
  // at `ok` themselves.
  const get = (url: string, unreachable: string) =>
    fetchImpl(url).catch(() => {
      throw new UpdateError(unreachable);
    });

  // The order matters: the signature is verified over the raw bytes before they are parsed.
  // Parsing and serialising again could change spacing or key order, and the signature would no
  // longer match.
  async function readManifest(): Promise<UpdateManifest> {
    const response = await get(manifestUrl, "manifest-unavailable");
    if (!response.ok) throw new UpdateError("manifest-unavailable");
    const bytes = await readBody(response, "manifest-too-large");
    const signature = await get(`${manifestUrl}.sig`, "signature-unavailable");
    // A server that answers without a signature counts as an invalid signature, while a request
    // that gets no answer is reported as `signature-unavailable`.
    if (!signature.ok) throw new UpdateError(SIGNATURE_INVALID);
    const text = await readBody(signature, SIGNATURE_INVALID);
    // Latin-1 turns each byte into exactly one character, so stray bytes stay visible to the
    // pattern in `isSigned`.
    if (!isSigned(bytes, text.toString("latin1"), publicKeys)) throw new UpdateError(SIGNATURE_INVALID);
    let manifest: unknown;
    try {
      manifest = JSON.parse(bytes.toString("utf8"));
    } catch {
      throw new UpdateError("invalid-manifest");
    }
    return validateManifest(manifest, channel);
  }

  async function check(): Promise<CheckStatus> {
    const unavailable = (reason: string) => ({ state: "unavailable" as const, reason });
    // Both early answers come before any request, so a build that can't update itself doesn't
    // contact the server.
    if (storeManaged) return { ...unavailable("store-managed"), platform, arch };
    if (!packaged || platform !== "win32" || arch !== "x64")
      return { ...unavailable("unsupported-build"), platform, arch };
    try {
      const manifest = await readManifest();
      // Only a higher number counts as an update. With 1.4.0 running, 1.4.0-rc.1 compares as equal
      // and gives `current`, while 1.10.0 is newer than 1.9.3.
      if (manifest.version === appVersion || compareVersions(manifest.version, appVersion) <= 0)
        return { state: "current", version: appVersion, ...windows };
      candidate = manifest;
      return { state: "available", version: manifest.version, ...windows };
    } catch (failure) {
      // A failed check also withdraws what an earlier one found, so `download` has to check again.
      candidate = undefined;
      const reason = reasonOf(failure, "check-failed");
      if (reason === SIGNATURE_INVALID) console.error(`[desktop-updater] ${reason}`);
      return { ...unavailable(reason), ...windows };
    }
  }

  /** The reasons of these failures reach nobody: they lead to the full download. */
  async function fetchChanges({ version, artifact }: UpdateManifest): Promise<string> {
    const updater = await autoUpdaterFactory?.();
    if (!updater) throw new UpdateError("differential-unavailable");
    // Set before the check starts, so that the download begins with the explicit call below and
    // installing is left to `install`.
    updater.autoDownload = false;
    updater.autoInstallOnAppQuit = false;
    updater.allowDowngrade = false;
    updater.setFeedURL({ provider: "generic", url: feedUrl });
    const report = await new Promise<{ downloadedFile?: string; version?: string }>((resolve, reject) => {
      const timer = setTimeout(
        () => settle(() => reject(new Error("No answer in time."))),
        DIFFERENTIAL_LIMIT_MS,
      );
      // Each ending goes through here: success, failure or timeout. Removing both listeners keeps
      // this attempt from reacting to events of a later one if the factory returns the same
      // updater again.
      const settle = (end: () => void) => {
        clearTimeout(timer);
        updater.removeListener("update-downloaded", done);
        updater.removeListener("error", failed);
        end();
      };
      const done = (result: { downloadedFile?: string; version?: string }) => settle(() => resolve(result));
      const failed = (failure: unknown) => settle(() => reject(failure));
      updater.on("update-downloaded", done);
      updater.on("error", failed);
      // The path comes from the `update-downloaded` event, not from these promises. They matter
      // only when they reject.
      updater
        .checkForUpdates()
        .then(() => updater.downloadUpdate())
        .catch(failed);
    });
    const path = report.downloadedFile;
    if (!path) throw new UpdateError("differential-no-artifact");
    // A report without a version is accepted, since the checksum below ties the file to the
    // manifest anyway.
    if (report.version !== undefined && report.version !== version)
      throw new UpdateError("differential-version-mismatch");
    if ((await sha256Of(path)) !== artifact.sha256) throw new UpdateError("differential-checksum-mismatch");
    return path;
  }

  /** Writes under a name of its own, so that only a verified installer ever bears the final one. */
  async function fetchAll({ version, artifact }: UpdateManifest): Promise<string> {
    // The version can serve as a folder name because `validateManifest` admits no slashes in it.
    const folder = join(tempRoot, version);
    // Drops directories written with either kind of slash, whatever the platform: `sub\setup.exe`
    // becomes `setup.exe`.
    const name = win32.basename(basename(artifact.filename));
    await mkdir(folder, { recursive: true });
    const response = await get(artifact.url, "download-failed");
    if (!response.ok || !response.body) throw new UpdateError("download-failed");
    // Saves a download that is bound to fail. A missing header counts as 0 and passes; the count
    // in the loop below is what really limits the size.
    if (Number(response.headers.get("content-length")) > MAX_ARTIFACT_BYTES) {
      await response.body.cancel();
      throw new UpdateError("artifact-too-large");
    }
    const partial = join(folder, `${randomUUID()}.partial`);
    try {
      const hash = createHash("sha256");
      let size = 0;
      // `wx` refuses to open a file that already exists, so two downloads can't write into the
      // same one.
      const file = await open(partial, "wx");
      try {
        for await (const part of response.body) {
          size += part.byteLength;
          // Stops at the first part that exceeds the signed size instead of filling the disk until
          // the stream ends. A response that is too short is noticed only after the loop.
          if (size > artifact.bytes) throw new UpdateError("artifact-size-mismatch");
          hash.update(part);
          // On an open handle `writeFile` continues at the current position, so the parts follow
          // one another.
          await file.writeFile(part);
        }
      } finally {
        // Has to happen before the rename, because Windows may refuse to rename a file that is
        // still open.
        await file.close();
      }
      if (size !== artifact.bytes) throw new UpdateError("artifact-size-mismatch");
      if (hash.digest("hex").toUpperCase() !== artifact.sha256)
        throw new UpdateError("artifact-checksum-mismatch");
      const path = join(folder, name);
      await rename(partial, path);
      return path;
    } catch (failure) {
      // `force` keeps this quiet when the file was never created, so that the first failure is the
      // one reported.
      await rm(partial, { force: true });
      throw failure;
    }
  }

  async function download(): Promise<DownloadStatus> {
    if (!candidate) {
      const { state, reason } = await check();
      // For a check, being current is a result; for a download it means there is nothing to fetch,
      // hence `unavailable` with a reason of its own.
      if (state === "current") return { state: "unavailable", version: appVersion, reason: "up-to-date" };
      if (state !== "available") return { state: "unavailable", ...(reason !== undefined && { reason }) };
    }
    // Another check may have ended in the meantime.
    const manifest = candidate;
    if (!manifest) return { state: "unavailable", reason: "check-failed" };
    const { version } = manifest;
    if (autoUpdaterFactory) {
      const path = await fetchChanges(manifest).catch(() => undefined);
      if (path !== undefined) {
        downloaded = { path, version, via: "differential" };
        return { state: "downloaded", version, path };
      }
    }
    try {
      const path = await fetchAll(manifest);
      downloaded = { path, version, via: "full" };
      return { state: "downloaded", version, path };
    } catch (failure) {
      // Forgets an earlier download too, so `install` answers `not-downloaded` after a failed
      // attempt.
      downloaded = undefined;
      return { state: "unavailable", reason: reasonOf(failure, "download-failed") };
    }
  }

  async function install(): Promise<InstallStatus> {
    if (!downloaded) return { state: "unavailable", reason: "not-downloaded" };
    const { path, version, via } = downloaded;
    try {
      if (via === "differential" && autoUpdaterFactory) {
        const updater = await autoUpdaterFactory();
        if (!updater) throw new UpdateError("install-failed");
        downloaded = undefined;
        // The updater installs what it fetched itself, so `path` isn't used on this route.
        updater.quitAndInstall(true, true);
      } else {
        // `downloaded` is cleared only after the launch has succeeded. After `install-failed` the
        // same file can be tried again without another download.
        await launchInstaller(path);
        downloaded = undefined;
        quit();
      }
      return { state: "installing", version };
    } catch (failure) {
      return { state: "unavailable", reason: reasonOf(failure, "install-failed") };
    }
  }

  return { check, download: sharePending(download), install };
}
