/*
 * Drives the desktop updater from check through download to install against a local HTTP server,
 * with manifests signed by a key pair that openssl makes for the run. The tests share one folder,
 * one server and the `files` table, which decides what the server answers. A test usually calls
 * `publish` first, then changes single entries to see which reason the updater gives. Most
 * updaters come from `createUpdater`, whose defaults fit the published release.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { settings } from "#node/settings.ts";
import {
  createDesktopUpdateProvider,
  type DesktopUpdaterOptions,
  type DifferentialUpdater,
} from "./desktopUpdater.ts";
import { compareVersions } from "./updateChannel.ts";

const FEED = settings.releases.internalFeed;
/**
 * 13 bytes repeated 50,000 times make 650,000 bytes.
 */
const installer = Buffer.from("an installer ".repeat(50_000));

let folder: string;
let server: Server;
let origin: string;
/**
 * Bodies by request path. The server looks here on each request, so a test can change an answer
 * midway; a missing or undefined entry gives 404.
 */
let files: Record<string, Buffer | undefined>;
const inFolder = (name: string) => join(folder, name);

const openssl = (...args: string[]) => execFileSync("openssl", args, { stdio: ["ignore", "pipe", "pipe"] });

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "updater-"));
  openssl("genpkey", "-algorithm", "ed25519", "-out", inFolder("key.pem"));
  openssl("pkey", "-in", inFolder("key.pem"), "-pubout", "-out", inFolder("public.pem"));
  server = createServer((request, response) => {
    const body = files[request.url ?? ""];
    if (body) response.end(body);
    else response.writeHead(404).end();
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server, "listening");
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});
beforeEach(() => {
  files = {};
  // A download left by an earlier test must not be found by the next one.
  rmSync(inFolder("updates"), { recursive: true, force: true });
});

/**
 * Signs the bytes themselves, as Ed25519 does, and gives the signature as a line of base64.
 * openssl reads its input from a file, hence the write first.
 */
function sign(bytes: Buffer): Buffer {
  writeFileSync(inFolder("manifest"), bytes);
  const signature = openssl(
    "pkeyutl",
    "-sign",
    "-rawin",
    "-inkey",
    inFolder("key.pem"),
    "-in",
    inFolder("manifest"),
  );
  return Buffer.from(`${signature.toString("base64")}\n`);
}

/**
 * The checksum is in upper case because the updater refuses lower case. The file name climbs out
 * of its folder on purpose: the first test expects the download in `updates/2.0.0/setup.exe` all
 * the same.
 */
const artifact = {
  kind: "nsis-installer",
  platform: "windows",
  architecture: "x64",
  bytes: installer.length,
  sha256: createHash("sha256").update(installer).digest("hex").toUpperCase(),
  url: `${FEED}v2.0.0/setup.exe`,
  filename: "..\\..\\setup.exe",
};
const release = {
  product: "corvane-desktop",
  channel: "internal",
  status: "internal",
  version: "2.0.0",
  artifact,
};

function publish(manifest: unknown = release) {
  // The very bytes that are signed are also served; serialising a second time could give others
  // and break the signature.
  const bytes = Buffer.from(JSON.stringify(manifest, undefined, 1));
  files = { "/manifest.json": bytes, "/manifest.json.sig": sign(bytes), "/v2.0.0/setup.exe": installer };
}

/**
 * Given options replace the defaults, also when their value is undefined. The first public key is
 * unreadable, so each accepted manifest also shows that such a key does not stop the next one from
 * being tried.
 */
const createUpdater = (options: DesktopUpdaterOptions = {}) =>
  createDesktopUpdateProvider({
    appVersion: "1.9.9",
    platform: "win32",
    arch: "x64",
    channel: "internal",
    manifestUrl: `${origin}/manifest.json`,
    tempRoot: inFolder("updates"),
    publicKeys: ["no key at all", readFileSync(inFolder("public.pem"), "utf8")],
    // The manifest must name addresses under the real feed, so they are turned to the local server
    // only at the moment of fetching.
    fetchImpl: (url) => fetch(String(url).replace(FEED, `${origin}/`)),
    ...options,
  });

test("finds, fetches and starts a release that openssl has signed", async () => {
  publish();
  const launched: string[] = [];
  const quit = vi.fn();
  const updater = createUpdater({ launchInstaller: async (file) => void launched.push(file), quit });
  // Nothing has been downloaded yet, so there is nothing to install.
  expect(await updater.install()).toEqual({ state: "unavailable", reason: "not-downloaded" });
  expect(await updater.check()).toEqual({
    state: "available",
    version: "2.0.0",
    platform: "windows",
    arch: "x64",
  });
  const path = inFolder("updates/2.0.0/setup.exe");
  // Two calls at once share one download.
  const both = await Promise.all([updater.download(), updater.download()]);
  expect(both).toEqual(Array(2).fill({ state: "downloaded", version: "2.0.0", path }));
  expect(readFileSync(path).equals(installer)).toBe(true);
  expect(await updater.install()).toEqual({ state: "installing", version: "2.0.0" });
  expect([launched, quit.mock.calls.length]).toEqual([[path], 1]);
  // A started installation uses up the download, so a second call finds none.
  expect(await updater.install()).toMatchObject({ reason: "not-downloaded" });
});

// Each row changes one part of a good release, and `publish` signs the result anew. The refusal
// therefore comes from the content and not from the signature. The size is one byte above 512 MiB.
test.each<[string, object, string]>([
  ["product", { product: "other" }, "invalid-manifest"],
  ["status", { status: "published" }, "invalid-manifest"],
  ["version", { version: "2.0" }, "invalid-version"],
  ["architecture", { artifact: { ...artifact, architecture: "arm64" } }, "invalid-artifact"],
  ["missing artifact", { artifact: undefined }, "invalid-artifact"],
  ["size", { artifact: { ...artifact, bytes: 536_870_913 } }, "invalid-artifact-size"],
  [
    "lower-case checksum",
    { artifact: { ...artifact, sha256: artifact.sha256.toLowerCase() } },
    "invalid-artifact-checksum",
  ],
  [
    "another version's folder",
    { artifact: { ...artifact, url: `${FEED}v1.0.0/setup.exe` } },
    "invalid-artifact-url",
  ],
  ["a query", { artifact: { ...artifact, url: `${artifact.url}?x` } }, "invalid-artifact-url"],
  ["no address", { artifact: { ...artifact, url: "setup.exe" } }, "check-failed"],
])("refuses a signed manifest for its %s", async (_name, change, reason) => {
  publish({ ...release, ...change });
  expect(await createUpdater().check()).toMatchObject({ state: "unavailable", reason });
});

test("believes nothing without a valid signature, and forgets what it found before", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  publish();
  const updater = createUpdater();
  await updater.check();
  // A trailing space leaves the JSON valid and its meaning the same, but the signature no longer
  // fits the bytes.
  files["/manifest.json"] = Buffer.concat([files["/manifest.json"] as Buffer, Buffer.from(" ")]);
  const refused = { state: "unavailable", reason: "UPDATE_SIGNATURE_INVALID" };
  expect(await updater.check()).toMatchObject(refused);
  // The first check had found a release; after the refusal it must not be downloaded.
  expect(await updater.download()).toEqual(refused);
  expect(console.error).toHaveBeenCalledWith("[desktop-updater] UPDATE_SIGNATURE_INVALID");
  // A signature that can't be fetched gives the same reason as a wrong one.
  files["/manifest.json.sig"] = undefined;
  expect(await updater.check()).toMatchObject(refused);
  expect(await createUpdater({ publicKeys: undefined }).check()).toMatchObject(refused);
  vi.restoreAllMocks();
});

test("says why there is no manifest", async () => {
  // `files` is empty here, so the server answers 404.
  expect(await createUpdater().check()).toMatchObject({ reason: "manifest-unavailable" });
  // One byte more than 256 KiB, or 262,144 bytes.
  files["/manifest.json"] = Buffer.alloc(262_145, " ");
  expect(await createUpdater().check()).toMatchObject({ reason: "manifest-too-large" });
  const asked = vi.fn();
  const builds: DesktopUpdaterOptions[] = [
    { packaged: false },
    { storeManaged: true },
    { platform: "linux" },
  ];
  // An unpackaged build, one managed by a store and one for Linux must not touch the network at
  // all.
  for (const build of builds) await createUpdater({ ...build, fetchImpl: asked }).check();
  expect(asked).not.toHaveBeenCalled();
});

// The third body has the right length but holds only zeros, so it passes the size check and fails
// on the checksum.
test.each([
  ["one byte less", installer.subarray(1), "artifact-size-mismatch"],
  ["one byte more", Buffer.concat([installer, Buffer.of(1)]), "artifact-size-mismatch"],
  ["another content", Buffer.alloc(installer.length), "artifact-checksum-mismatch"],
  ["nothing", undefined, "download-failed"],
])("keeps no installer with %s", async (_name, body, reason) => {
  publish();
  files["/v2.0.0/setup.exe"] = body;
  const updater = createUpdater();
  // `download` is called without a check before it and has to find the release itself.
  expect(await updater.download()).toEqual({ state: "unavailable", reason });
  // The version's folder may stay, but no partial or refused file may be left in it.
  expect(readdirSync(inFolder("updates/2.0.0"))).toEqual([]);
  expect(await updater.install()).toMatchObject({ reason: "not-downloaded" });
});

test("an installer that can't be started leaves the application open and may be tried again", async () => {
  publish();
  const quit = vi.fn();
  // No `launchInstaller` is given, so the updater really tries to start the downloaded text.
  const updater = createUpdater({ quit });
  await updater.download();
  // The file is no program of this system.
  expect(await updater.install()).toEqual({ state: "unavailable", reason: "install-failed" });
  expect(quit).not.toHaveBeenCalled();
  expect(existsSync(inFolder("updates/2.0.0/setup.exe"))).toBe(true);
  // The reason is again "install-failed" and not "not-downloaded": the download is still held
  // after the failure.
  expect(await updater.install()).toMatchObject({ reason: "install-failed" });
});

test("takes the changed parts when they give the same installer, else the whole one", async () => {
  publish();
  // The same bytes as the published installer, as if put together from changed parts.
  writeFileSync(inFolder("changed.exe"), installer);
  const quitAndInstall = vi.fn();
  const events = new EventEmitter();
  const differential = Object.assign(events, {
    setFeedURL: vi.fn(),
    checkForUpdates: async () => {},
    // Reports the finished file by an event while the call is still running, so the updater must
    // be listening before it calls.
    downloadUpdate: async () =>
      void events.emit("update-downloaded", { downloadedFile: inFolder("changed.exe"), version: "2.0.0" }),
    quitAndInstall,
  }) as unknown as DifferentialUpdater;
  const updater = createUpdater({ autoUpdaterFactory: () => differential });
  expect(await updater.download()).toMatchObject({ path: inFolder("changed.exe") });
  // Listeners left behind would pile up with each download.
  expect(events.listenerCount("error")).toBe(0);
  await updater.install();
  // A file that came by the changed parts is installed through the differential updater as well.
  expect(quitAndInstall).toHaveBeenCalledWith(true, true);
  writeFileSync(inFolder("changed.exe"), "something else");
  // The file now differs from the signed checksum, so the updater falls back to the whole
  // installer from the server.
  expect(await updater.download()).toMatchObject({ path: inFolder("updates/2.0.0/setup.exe") });
});

// A pre-release suffix does not count, parts compare as numbers (10 is above 9, though "10" sorts
// before "9" as text), and a version of two parts can be compared with one of three.
test.each([
  ["2.0.0", "2.0.0-rc.1", 0],
  ["1.10.0", "1.9.9", 1],
  ["1.9", "1.9.1", -1],
])("%s against %s gives %i", (left, right, order) => expect(compareVersions(left, right)).toBe(order));
