/*
 * Calls the share engine's peer handlers directly, on a real temporary folder and without a
 * network. `beforeEach` builds one folder that mixes readable files with hidden names, links and a
 * pipe, and resets the clock that `engine` hands to its instances. `caller` ties an engine to one
 * peer id, so a test plays the user's own device or a stranger by choosing the id. For a download,
 * a small `node` passes the requests of one engine to the handlers of another.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { asRecord } from "#common/normalise.ts";
import type { PeerSession, Wsp3Node } from "../wsp/node.ts";
import { createWsp3ShareEngine } from "./shareEngine.ts";
import type { FileShareMember, FileShareRecord } from "./types.ts";

const OWN = "aa".repeat(32);
const STRANGER = "bb".repeat(32);
/**
 * Takes three chunks of at most 24,576 bytes, the last one 10,848 long. The pattern repeats after
 * 251 bytes, which does not divide the chunk size, so a repeated or swapped chunk fails the
 * comparison.
 */
const content = Buffer.from(Array.from({ length: 60_000 }, (_, at) => at % 251));

let root: string;
let now: number;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "served-"));
  mkdirSync(join(root, "sub/.ssh"), { recursive: true });
  writeFileSync(join(root, "sub/big.bin"), content);
  writeFileSync(join(root, "sub/.ssh/known"), "x");
  writeFileSync(join(root, "server.key"), "x");
  writeFileSync(join(root, "..odd"), "x");
  symlinkSync(join(root, "sub"), join(root, "linked"));
  symlinkSync("/etc/hostname", join(root, "host"));
  execFileSync("mkfifo", [join(root, "pipe")]);
  now = 1_000;
});
afterEach(() => rmSync(root, { recursive: true }));

const engine = (connected = () => true) =>
  createWsp3ShareEngine({
    isPeerConnected: connected,
    isOwnDevice: async (id) => id === OWN,
    now: () => now,
  });

const devices: FileShareMember = {
  memberId: "own-devices",
  handle: "Your other devices",
  permission: "contribute",
};
const share = (fields: Partial<FileShareRecord> = {}): FileShareRecord => ({
  id: "s1",
  name: "docs",
  path: root,
  kind: "folder",
  folderSync: true,
  createdAt: "",
  members: [devices],
  activity: [],
  ...fields,
});

const caller =
  (served: ReturnType<typeof engine>, peerId = OWN) =>
  async (operation: string, body: object = {}): Promise<Record<string, unknown>> => {
    const call = { body: { shareId: "s1", ...body }, peerId, session: undefined };
    return asRecord(await served.handlers()[operation]?.(call));
  };

test("the user's own devices browse a share and fetch a file whole", async () => {
  const served = engine();
  await served.publish(share());
  const call = caller(served);
  expect((await call("share.list")).shares).toMatchObject([{ id: "s1", visibility: "private" }]);
  expect((await call("share.browse")).entries).toMatchObject([
    { name: "..odd", path: "..odd", type: "file", size: 1 },
    { name: "sub", path: "sub", type: "directory", size: 0 },
    { name: "big.bin", path: "sub/big.bin", type: "file", size: 60_000 },
  ]);

  const node = {
    request: (_: PeerSession, operation: string, body: unknown) => call(operation, body as object),
  };
  const download = { session: {} as PeerSession, node, shareId: "s1", filePath: "/sub/big.bin" };
  const destPath = join(root, "new/folder/copy.bin");
  // A second engine fetches, so its download entry stays out of the log of `served`. The requests
  // start at 0, 24,576 and 49,152 and update one upload entry, because its id is derived from
  // share, path and peer.
  const result = await engine().downloadFromPeer({ ...download, destPath });
  expect(readFileSync(destPath).equals(content)).toBe(true);
  expect(result.sha256).toBe(createHash("sha256").update(content).digest("hex"));
  expect(served.transfers()).toMatchObject([
    { direction: "upload", bytesTransferred: 60_000, peerLabel: "Peer aaaaaaaa" },
  ]);
  expect(await call("share.readChunk", { filePath: "sub/big.bin", offset: 60_000 })).toMatchObject({
    dataBase64: "",
    eof: true,
  });
});

test("a stranger, a person known by handle only, and ended or revoked access see nothing", async () => {
  const served = engine();
  const river: FileShareMember = { memberId: "@river", handle: "@river", permission: "read" };
  await served.publish(share({ members: [river, devices] }));
  const stranger = caller(served, STRANGER);
  expect(await stranger("share.list")).toEqual({ shares: [], deviceName: "corvane-desktop" });
  // Naming a member does not make the peer that member. The answer equals the one for an unknown
  // share, so a stranger cannot tell whether the share exists.
  await expect(stranger("share.browse", { memberId: "@river" })).rejects.toThrow("E_SHARE_NOT_FOUND");
  await expect(stranger("share.browse", { shareId: "none" })).rejects.toThrow("E_SHARE_NOT_FOUND");

  const own = caller(served);
  // The end lies at 2,000 ms: at 1,000 the browse passes, at exactly 2,000 access is over.
  await served.publish(share({ members: [{ ...devices, expiresAt: "1970-01-01T00:00:02Z" }] }));
  await own("share.browse");
  now = 2_000;
  await expect(own("share.browse")).rejects.toThrow("E_SHARE_NOT_FOUND");

  await served.publish(share());
  await served.revokeMember("s1", "own-devices");
  // Publishing does not lift a revocation, which is kept apart from the share until `remove`
  // clears it. A call has to name the member, in whatever case, to be told of the revocation.
  await served.publish(share());
  await expect(own("share.browse")).rejects.toThrow("E_SHARE_NOT_FOUND");
  await expect(own("share.browse", { memberId: "Own-Devices" })).rejects.toThrow("E_MEMBER_REVOKED");
  await served.remove("s1");
  await served.publish(share());
  await own("share.browse");
});

test("no path leads out of a share or to what its listing hides", async () => {
  const served = engine();
  await served.publish(share());
  const read = (filePath: string) => caller(served)("share.readChunk", { filePath });
  const leaving = ["../x", "sub/../../x", "/../../etc/passwd", "..odd", "server.key"];
  // `SERVER.KEY` need not exist, as names are checked before the disk is asked. `linked/big.bin`
  // stays inside the share, but its real path is `sub/big.bin`, and a real path that differs from
  // the one asked for is refused.
  const hidden = ["SERVER.KEY", "sub/.ssh/known", "linked/big.bin", "host", "sub/.SSH/known"];
  for (const path of [...leaving, ...hidden])
    await expect(read(path), path).rejects.toThrow(/^E_PATH_TRAVERSAL$/);
  // Folders and the pipe can be opened but are no regular files; the last two fail in `realpath`.
  // The anchored pattern shows that no local path is added to the message.
  for (const path of ["", "sub", "pipe", "missing", "a\0b"])
    await expect(read(path), path).rejects.toThrow(/^E_NOT_A_FILE$/);

  await served.publish(share({ path: join(root, "sub/big.bin"), kind: "file" }));
  expect((await read("../anything")).totalSize).toBe(60_000);
});

test("a peer that sends without end is cut off and leaves nothing behind", async () => {
  // The first reply brings 24,576 of 30,000 bytes and is accepted; the second would make 49,152
  // and throws. Nothing has been written by then, and the entry logged after the first chunk is
  // dropped again.
  const replies = { totalSize: 30_000, dataBase64: Buffer.alloc(24_576).toString("base64"), eof: false };
  const node = { request: async () => replies } as unknown as Wsp3Node;
  const destPath = join(root, "endless");
  const endless = { session: {} as PeerSession, node, shareId: "s", filePath: "f", destPath };
  const client = engine();
  await expect(client.downloadFromPeer(endless)).rejects.toThrow("more than the file holds");
  expect([existsSync(destPath), client.transfers()]).toEqual([false, []]);
});

test("nothing is served before the peer node runs", async () => {
  let connected = false;
  const served = engine(() => connected);
  await expect(served.publish(share())).rejects.toThrow("waiting for a WSP/3 listener");
  connected = true;
  await served.publish(share());
});

test.each([
  ["one of the user's devices is connected and has no copy yet", [OWN], devices, "syncing"],
  ["nobody is connected", [], devices, "offline"],
  ["only a stranger is connected", ["stranger"], devices, "offline"],
  ["it is for a handle", [OWN], { ...devices, memberId: "@river" }, "offline"],
])("a share is not up to date before it has reached somebody: %s", async (_, peers, member, state) => {
  // Without `isPeerConnected`, having a node is enough to publish. The first case is `syncing`
  // because the device may read the share but has reported no copy; in the others no connected
  // peer is admitted, which gives `offline`.
  const node = { liveSessions: () => peers.map((peerId) => ({ peerId })) } as unknown as Wsp3Node;
  const served = createWsp3ShareEngine({ getNode: () => node, isOwnDevice: async (id) => id === OWN });
  await served.publish({ ...share(), members: [member] });
  expect([await served.status("s1"), await served.status("other")]).toEqual([state, "offline"]);
});
