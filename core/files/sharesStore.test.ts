/*
 * Tests the store of shares through its public calls, with a real folder, a clock that tests can
 * set and an engine of spies. `open` builds a new store on the same `shares.json` each time, so a
 * second `open` within a test stands for a restart and has to find its shares on disk. Parts
 * passed to `engineOf` make the engine fail or report nonsense. One test uses the real share
 * engine instead, to check that both agree on access that is revoked and given again.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { listTree } from "./listTree.ts";
import { createWsp3ShareEngine } from "./shareEngine.ts";
import { createSharesStore } from "./sharesStore.ts";
import type { FileShareEngine } from "./types.ts";

let root: string;
let now: number;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "shares-"));
  mkdirSync(join(root, "docs"));
  writeFileSync(join(root, "docs", "plan.txt"), "plan");
  now = Date.parse("2027-03-01T10:00:00Z");
});
afterEach(() => rmSync(root, { recursive: true }));

const engineOf = (parts: Partial<FileShareEngine> = {}) => ({
  name: "test",
  publish: vi.fn(),
  revokeMember: vi.fn(),
  remove: vi.fn(),
  status: vi.fn((): unknown => "synced"),
  transfers: vi.fn((): unknown => []),
  ...parts,
});
const open = (engine: FileShareEngine = engineOf()) =>
  createSharesStore({ filePath: join(root, "data", "shares.json"), engine, now: () => now });
/**
 * A function, because `root` is set anew before each test.
 */
const docs = () => join(root, "docs");
const soon = "2027-03-01T11:00:00+00:00";

test("one path is one share: people are added to it, and it survives a restart", async () => {
  const store = open();
  const { shareId } = await store.createShare({
    absolutePath: docs(),
    withHandle: "@River",
    expiresAt: soon,
  });
  // The handle differs in case alone, so this is the same member. The call leaves the access as it
  // was: the member below still has `read` and its end, and three calls have made two activity
  // entries.
  await store.createShare({ absolutePath: docs(), withHandle: "@river", readOnly: false });
  await store.createShare({ absolutePath: docs(), withHandle: "@my-devices" });
  const detail = await open().getShare(shareId);
  expect(detail).toMatchObject({
    name: "docs",
    kind: "folder",
    memberCount: 2,
    folderSync: true,
    sizeBytes: 4,
  });
  expect(detail.members).toEqual([
    { memberId: "@river", handle: "@River", permission: "read", expiresAt: soon },
    { memberId: "own-devices", handle: "Your other devices", permission: "contribute" },
  ]);
  expect(detail.activity.map(({ text }) => text)).toEqual([
    "Folder sync with your other devices started",
    "Shared with @River (read only)",
  ]);
});

test("access that has ended is gone from every answer, and can be given anew", async () => {
  const engine = engineOf();
  const store = open(engine);
  const share = { absolutePath: docs(), withHandle: "@river", expiresAt: soon };
  const { shareId } = await store.createShare(share);
  // The clock stands exactly at the end, which already counts as ended. The next `createShare`
  // therefore revokes the old access and gives a new one without an end. Activity runs newest
  // first, so the ended entry is at index 1.
  now = Date.parse(soon);
  await store.createShare({ absolutePath: docs(), withHandle: "@river" });
  expect(engine.revokeMember).toHaveBeenCalledExactlyOnceWith(shareId, "@river");
  const { members, activity } = await store.getShare(shareId);
  expect(members).toEqual([{ memberId: "@river", handle: "@river", permission: "read" }]);
  expect(activity[1]?.text).toBe("Access for @river ended");
});

test("a member's access changes, with and without an end", async () => {
  const engine = engineOf();
  const store = open(engine);
  const { shareId } = await store.createShare({ absolutePath: docs(), withHandle: "@river" });
  const member = { shareId, memberId: "@river" };
  const access = async () => (await store.getShare(shareId)).members[0];
  await store.updateMember({ ...member, readOnly: false, expiresAt: soon });
  expect(await access()).toMatchObject({ permission: "contribute", expiresAt: soon });
  // Fields left out keep their value, while `expiresAt: null` below takes the end away.
  await store.updateMember(member);
  expect(await access()).toMatchObject({ permission: "contribute", expiresAt: soon });
  await store.updateMember({ ...member, expiresAt: null });
  expect(await access()).toEqual({ memberId: "@river", handle: "@river", permission: "contribute" });
  // One for `createShare` and three for `updateMember`, including the call that changed nothing.
  expect(engine.publish).toHaveBeenCalledTimes(4);
  await store.removeMember(member);
  expect(engine.revokeMember).toHaveBeenCalledWith(shareId, "@river");
  await store.removeShare(shareId);
  expect(await store.listShares()).toEqual({ shares: [] });
});

test("a folder that is shared with the user's devices again is served to them again", async () => {
  const engine = createWsp3ShareEngine({ isPeerConnected: () => true, isOwnDevice: async () => true });
  const call = { peerId: "aa", session: undefined, body: {} };
  const served = async () => Object(await engine.handlers()["share.list"]?.(call)).shares.length;
  const store = open(engine);
  const share = { absolutePath: docs(), withHandle: "@my-devices" };
  const { shareId } = await store.createShare(share);
  expect(await served()).toBe(1);
  await store.removeMember({ shareId, memberId: "own-devices" });
  expect(await served()).toBe(0);
  // In this engine a revoked member stays revoked through later `publish` calls until `remove` is
  // called for the share id. A store that merely published the share again under the same id would
  // leave this count at 0.
  await store.createShare(share);
  expect(await served()).toBe(1);
});

test("what cannot be shared is refused with its reason", async () => {
  const store = open();
  const good = { absolutePath: docs(), withHandle: "@river" };
  const { shareId } = await store.createShare(good);
  const refused: [string, () => Promise<unknown>][] = [
    ["HANDLE_INVALID", () => store.createShare({ ...good, withHandle: "river" })],
    ["HANDLE_INVALID", () => store.createShare({ ...good, withHandle: "@r" })],
    ["EXPIRY_INVALID", () => store.createShare({ ...good, expiresAt: "2027-03-01T10:00:00Z" })],
    ["EXPIRY_INVALID", () => store.updateMember({ shareId, memberId: "@river", expiresAt: "soon" })],
    ["PATH_MISSING", () => store.createShare({ ...good, absolutePath: join(root, "none") })],
    ["PATH_UNSUPPORTED", () => store.createShare({ ...good, absolutePath: "/dev/null" })],
    ["SHARE_NOT_FOUND", () => store.getShare("none")],
    ["MEMBER_NOT_FOUND", () => store.removeMember({ shareId, memberId: "@River" })],
  ];
  for (const [code, call] of refused)
    await expect(call()).rejects.toMatchObject({ code, name: "ShareError" });
});

test("trouble in the share engine or a moved folder leaves the share listed", async () => {
  const fail = () => {
    throw new Error("down");
  };
  const store = open(engineOf({ publish: fail, status: fail, transfers: fail, revokeMember: fail }));
  const { shareId } = await store.createShare({ absolutePath: docs(), withHandle: "@river" });
  rmSync(docs(), { recursive: true });
  expect(await store.getShare(shareId)).toMatchObject({
    syncState: "offline",
    planeBadge: "private-device",
    tree: [],
    sizeBytes: 0,
    activity: [{ text: "Saved on this computer; waiting for the sharing engine to connect" }, {}],
  });
  expect(await store.listTransfers()).toEqual({ transfers: [] });
  // Needs no expectation: `revokeMember` throws in this engine, and if that reached the caller,
  // the rejection would fail the test.
  await store.removeMember({ shareId, memberId: "@river" });
});

test("a damaged file counts as empty, a change that cannot be written did not happen", async () => {
  const path = join(root, "data", "shares.json");
  mkdirSync(join(root, "data"));
  writeFileSync(path, '{"version":1,"shares":[');
  const store = open();
  expect(await store.listShares()).toEqual({ shares: [] });
  const share = { absolutePath: docs(), withHandle: "@river" };
  // Both calls are under way at once. If they did not run one after the other, both could start
  // from the empty list, and the later write would lose the other's member.
  await Promise.all([store.createShare(share), store.createShare({ ...share, withHandle: "@lake" })]);
  expect(JSON.parse(readFileSync(path, "utf8")).shares[0].members).toHaveLength(2);
  expect(readdirSync(join(root, "data")).filter((name) => name.endsWith(".damaged"))).toHaveLength(1);
  rmSync(path);
  // A folder in the file's place makes the write fail. The same store then still answers with two
  // members, so the failed change was not kept in memory either.
  mkdirSync(path);
  await expect(store.createShare({ ...share, withHandle: "@pond" })).rejects.toThrow();
  expect((await store.listShares()).shares[0]?.memberCount).toBe(2);
});

test("transfers are made to fit, whatever the engine reports", async () => {
  // Each field is wrong in its own way: the number becomes text, the name is cut to 240
  // characters, an unknown direction counts as a download, and both -1 and a text become 0. The
  // missing route and label get fixed texts. With the 200 empty records there are 201, of which
  // 100 are returned.
  const record = {
    transferId: 7,
    name: "n".repeat(300),
    direction: "up",
    bytesTransferred: -1,
    bytesTotal: "x",
  };
  const { transfers } = await open(
    engineOf({ transfers: () => [record, ...Array(200).fill({})] }),
  ).listTransfers();
  expect(transfers).toHaveLength(100);
  expect(transfers[0]).toEqual({
    transferId: "7",
    name: "n".repeat(240),
    direction: "download",
    bytesTransferred: 0,
    bytesTotal: 0,
    route: "unknown",
    peerLabel: "Another device",
  });
});

test("a listing leaves out links and credentials and ends at its limits", async () => {
  // Some names are in upper or mixed case, so the match has to ignore case. Each of these files
  // holds six bytes, and the expected total of 4 shows that hidden files add nothing to the size.
  const hidden = [".ENV", ".env.local", "id_rsa", "Server.PEM", ".npmrc", "credentials", "credentials.json"];
  for (const name of hidden) writeFileSync(join(docs(), name), "secret");
  const folders = [".git", ".SSH", "node_modules", ".Trash-1000", "lost+found", "System Volume Information"];
  for (const name of folders) mkdirSync(join(docs(), name));
  symlinkSync("/etc", join(docs(), "link"));
  mkdirSync(join(docs(), "a/b/c/d"), { recursive: true });
  expect(await listTree(docs())).toMatchObject({
    entries: [
      { path: "a", type: "folder" },
      { path: "a/b", type: "folder" },
      { path: "a/b/c", type: "folder" },
      { path: "a/b/c/d", type: "folder" },
      { path: "plan.txt", type: "file", sizeBytes: 4 },
    ],
    truncated: true,
    totalBytes: 4,
  });
  const { shareId } = await open().createShare({ absolutePath: docs(), withHandle: "@my-devices" });
  // What systems put on a disk is none of the user's files.
  expect((await open().getShare(shareId)).leftOut).toEqual({
    count: 10,
    names: [".ENV", ".env.local", ".npmrc", "credentials", "credentials.json"],
  });
  const many = join(root, "many");
  mkdirSync(many);
  for (let file = 0; file < 200; file++) writeFileSync(join(many, `${file}`), "");
  expect((await listTree(many)).truncated).toBe(false);
  // 200 entries still make a complete listing; the 201st sets `truncated`, and the list stays at
  // 200.
  writeFileSync(join(many, "zz"), "");
  expect(await listTree(many)).toMatchObject({ truncated: true, entries: { length: 200 } });
});
