/** Buckets, against a real S3 server on this computer. */

import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import S3rver from "s3rver";
import { expect, onTestFinished, test } from "vitest";
import { createBuckets } from "../../../services/buckets/buckets.ts";
import { createEncryption } from "../../../services/encryption.ts";
import { createScheduler } from "../../../services/scheduler.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";
import { uploadConversation } from "../../history/testing/conversations.ts";

/**
 * Distinctive enough to be searched for later in the stored files and the replies.
 */
const SECRET = "the-secret-of-the-bucket";

/**
 * Gives each test its own S3 server on a free port, its own cloud and two accounts. The two bucket
 * objects differ in their field names because they go to different routes: own to the account's,
 * shared to the administrator's.
 */
async function setUp() {
  const directory = mkdtempSync(join(tmpdir(), "corvane-s3-"));
  const configureBuckets = [{ name: "own" }, { name: "shared" }];
  const server = new S3rver({ directory, address: "127.0.0.1", port: 0, silent: true, configureBuckets });
  const endpoint = `http://127.0.0.1:${(await server.run()).port}`;
  const cloud = startTestCloud();
  // The cloud closes first, while the server it may still be writing to is there; the folder goes
  // last, when nothing uses it.
  onTestFinished(async () => {
    await cloud.close();
    await server.close();
    rmSync(directory, { recursive: true });
  });
  return {
    cloud,
    admin: await register(cloud, "ada@example.org"),
    member: await register(cloud, "ben@example.org"),
    own: { provider: "s3", endpoint, bucket: "own", accessKeyId: "S3RVER", secretAccessKey: SECRET },
    shared: { provider: "minio", endpoint, bucket: "shared", access_key_id: "S3RVER", secret_key: SECRET },
    /** The bucket's objects by their last names, once the service has done what is due. */
    async objectsIn(bucket: string) {
      // Uploading a conversation only makes its copy due. Without this run the listing would show
      // the state before the copying, so tests also call objectsIn just to let the work happen.
      await cloud.use(createScheduler).runDue();
      const listing = await (await fetch(`${endpoint}/${bucket}`)).text();
      const objects: Record<string, Buffer> = {};
      // Cuts a key down to what follows its last slash: "x/y/his.enc" becomes "his.enc". Two
      // objects with the same last name would show as one.
      for (const [, key = ""] of listing.matchAll(/<Key>(.*?)<\/Key>/g))
        objects[key.replace(/.*\//, "")] = Buffer.from(
          await (await fetch(`${endpoint}/${bucket}/${key}`)).arrayBuffer(),
        );
      return objects;
    },
  };
}

test("the test tries what was typed or what is stored, and leaves nothing behind", async () => {
  const { admin, shared, objectsIn } = await setUp();
  // Without an argument it tries the stored bucket, with one the typed fields.
  const tryOut = async (body = {}) => (await admin.post("/v1/storage/test", body)).body;
  expect(await tryOut()).toEqual({ ok: false, error: "No storage is connected." });
  await admin.put("/v1/storage/", shared);
  expect(await tryOut()).toEqual({ ok: true, latency_ms: expect.any(Number) });
  expect((await tryOut({ ...shared, access_key_id: "wrong" })).error).toBe(
    "The bucket refused these credentials.",
  );
  expect((await tryOut({ ...shared, bucket: "missing" })).error).toMatch(/no bucket of that name/);
  // A malformed endpoint is refused as a bad request, so its text is in message; a trial that ran
  // and failed has it in error.
  expect((await tryOut({ ...shared, endpoint: "nonsense" })).message).toMatch(/as a web address/);
  // One trial above succeeded against this bucket, so whatever it may have written must be gone.
  expect(await objectsIn("shared")).toEqual({});
});

test("a wrong region is told with the right one, also by a server whose reply has no end", async () => {
  const { admin, shared } = await setUp();
  // Writes its reply but never ends it. The padding makes it 200,000 characters long, so a client
  // that waits for the end before looking for the region would hang here.
  const amazon = createServer((request, response) => {
    request.resume();
    response
      .writeHead(400)
      .write(
        "<Error><Code>AuthorizationHeaderMalformed</Code><Region>eu-west-1</Region></Error>".padEnd(200_000),
      );
  });
  await new Promise<void>((resolve) => amazon.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void amazon.close());
  const endpoint = `http://127.0.0.1:${(amazon.address() as AddressInfo).port}`;
  const { body } = await admin.post("/v1/storage/test", { ...shared, endpoint, region: "eu-central-1" });
  expect(body.error).toBe("The bucket lies in the region eu-west-1. Enter that one.");
});

test("encrypted copies go to the account's own bucket, else the administrator's, and go with their owner", async () => {
  const { cloud, admin, member, own, shared, objectsIn } = await setUp();
  await admin.put("/v1/storage/", shared);
  await admin.put("/v1/auth/storage-config", own);
  await uploadConversation(admin, { id: "mine", answer: "Twelve geese" });
  await uploadConversation(member, { id: "his" });
  // An id that would climb out of its folder if it were used in a key as it stands. Its copy is
  // expected below under a name of 64 hexadecimal digits.
  await uploadConversation(member, { id: "../../escape" });

  // Everything but the one expected copy lands in others, which must be empty: the member's
  // conversations may not reach the bucket of another account.
  const { "mine.enc": copy = Buffer.of(), ...others } = await objectsIn("own");
  expect([String(copy).includes("geese"), others]).toEqual([false, {}]);
  // Decrypting with the owner's id shows that the copy is whole, and not merely free of the plain
  // word.
  expect(cloud.use(createEncryption).decrypt(admin.id, copy)).toContain("Twelve geese");
  // The listing is sorted by key, and hexadecimal digits come before the h of "his.enc".
  expect(Object.keys(await objectsIn("shared"))).toEqual([
    expect.stringMatching(/^[0-9a-f]{64}\.enc$/),
    "his.enc",
  ]);

  // Covers both ways a copy can go: with its conversation, and with its whole account.
  await admin.delete("/v1/threads/mine");
  expect((await member.delete("/v1/auth/me", { confirm: "DELETE" })).body.blobDeleteErrors).toBe(0);
  expect([await objectsIn("own"), await objectsIn("shared")]).toEqual([{}, {}]);
});

test("a bucket of one's own that takes its time doesn't keep an account from being removed", async () => {
  const { cloud, admin, own, objectsIn } = await setUp();
  const slow = createServer((request, response) => {
    request.resume();
    // Deleting takes four minutes.
    if (request.method === "DELETE") cloud.clock.now += 4 * 60_000;
    response.end();
  });
  await new Promise<void>((resolve) => slow.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void slow.close());
  const endpoint = `http://127.0.0.1:${(slow.address() as AddressInfo).port}`;
  // Saved through the service and not the route, so that no trial runs against this server, where
  // a DELETE would move the clock.
  cloud.use(createBuckets).save(admin.id, { ...own, endpoint, region: "" });
  for (const id of ["one", "two", "three", "four"]) await uploadConversation(admin, { id });
  // Makes the four copies, without which there would be nothing to delete.
  await objectsIn("own");
  // Two of the four copies are reported as not deleted, and the account is removed all the same.
  expect((await admin.delete("/v1/auth/me", { confirm: "DELETE" })).body.blobDeleteErrors).toBe(2);
});

test("the copies of years are deleted several at a time, and a single refusal leaves none of them", async () => {
  const { cloud, admin, own } = await setUp();
  // Here open is the number of requests being answered at this moment, and most the highest it has
  // reached.
  const counts = { deleted: 0, open: 0, most: 0 };
  const bucket = createServer(async (request, response) => {
    request.resume();
    // The count goes up before it is compared: a second request that arrives during the pause of
    // two milliseconds makes most 2.
    counts.most = Math.max(counts.most, ++counts.open);
    await setTimeout(2);
    counts.open--;
    // Exactly one request is refused, the fiftieth; its repetition has a higher number and
    // succeeds.
    const isRefused = ++counts.deleted === 50;
    response.writeHead(isRefused ? 503 : 204).end();
  });
  await new Promise<void>((resolve) => bucket.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void bucket.close());
  const endpoint = `http://127.0.0.1:${(bucket.address() as AddressInfo).port}`;
  cloud.use(createBuckets).save(admin.id, { ...own, endpoint, region: "" });
  const { id = 0 } = cloud.use(createBuckets).find(admin.id) ?? {};
  // Rows are written straight to the table, which saves uploading and copying 300 conversations.
  // The server above answers a deletion without having held the object.
  const add = cloud.db.prepare("INSERT INTO bucket_copies VALUES (?, ?, ?, 0, NULL)");
  for (let at = 0; at < 300; at++) add.run(admin.id, `chat-${at}`, id);
  // The refusal isn't reported as an error, because it is made good: 300 copies and one repetition
  // give the 301 requests expected below.
  expect((await admin.delete("/v1/auth/me", { confirm: "DELETE" })).body.blobDeleteErrors).toBe(0);
  // The answer waits only a few seconds for them.
  await expect.poll(() => counts.deleted).toBe(301);
  // Deleting one after another would leave this at 1.
  expect(counts.most).toBeGreaterThan(1);
});

test("a migration counts what it has really copied, and goes on after a failure", async () => {
  const { cloud, admin, own, objectsIn } = await setUp();
  for (const id of ["a", "b", "c"]) await uploadConversation(admin, { id });
  const migration = async () => (await admin.get("/v1/byok/migrate")).body.migration;
  // Goes past the route, which would refuse to save a key that fails its trial. The wrong key
  // stands last so that it replaces the one from own.
  const breakBucket = () =>
    cloud.use(createBuckets).save(admin.id, { region: "", ...own, accessKeyId: "wrong" });
  breakBucket();
  // Uploads alone don't count as a migration; there is none until it is asked for.
  expect(await migration()).toBeNull();
  expect((await admin.post("/v1/byok/migrate")).body).toEqual({ total_count: 3 });
  // Besides checking the bucket, this runs the due copies; only then can the migration show its
  // failure.
  expect(await objectsIn("own")).toEqual({});
  expect(await migration()).toMatchObject({ status: "error", total_count: 3, migrated_count: 0 });

  // The route saves after a successful trial and then calls retry, so the migration goes on
  // without being started again.
  await admin.put("/v1/auth/storage-config", { ...own, secretAccessKey: "" });
  expect(Object.keys(await objectsIn("own"))).toEqual(["a.enc", "b.enc", "c.enc"]);
  expect(await migration()).toEqual({ status: "done", total_count: 3, migrated_count: 3 });

  // The migration is done by now, so a failure from here on shows in the copies of the storage
  // settings. Only the new conversation waits; the three that were copied don't count.
  breakBucket();
  await uploadConversation(admin, { id: "later" });
  await objectsIn("own");
  expect((await admin.get("/v1/auth/storage-config")).body.copies).toEqual({
    waiting: 1,
    error: "The bucket refused these credentials.",
  });

  // Read as latin1, each byte becomes one character, so binary files such as a database can be
  // searched for the secret as text.
  const files = readdirSync(cloud.folder).map((name) => readFileSync(join(cloud.folder, name), "latin1"));
  const replies = [await admin.get("/v1/auth/storage-config"), await admin.get("/v1/auth/export")];
  expect([...files, ...replies.map(({ text }) => text)].join()).not.toContain(SECRET);
  // A PUT without a body disconnects the bucket, and its copies are no longer described either.
  await admin.send("PUT", "/v1/auth/storage-config");
  expect((await admin.get("/v1/auth/storage-config")).body).toEqual({
    storageConfig: null,
    copies: null,
  });
});

test("a copy that its bucket never takes doesn't keep the others waiting", async () => {
  const { cloud, admin, own, objectsIn } = await setUp();
  // A set, so that a name sent twice counts once.
  const taken = new Set<string | undefined>();
  const picky = createServer((request, response) => {
    const isTooLarge = request.url?.endsWith("/a.enc");
    if (!isTooLarge) taken.add(request.url?.replace(/.*\//, ""));
    // Replies once the request has been read to its end, so that the refusal doesn't cut off an
    // upload.
    request.resume().on("end", () => response.writeHead(isTooLarge ? 413 : 200).end());
  });
  await new Promise<void>((resolve) => picky.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void picky.close());
  const endpoint = `http://127.0.0.1:${(picky.address() as AddressInfo).port}`;
  cloud.use(createBuckets).save(admin.id, { ...own, endpoint, region: "" });
  for (const id of ["a", "b", "c"]) await uploadConversation(admin, { id });
  await expect
    .poll(
      async () => {
        // Each poll moves the clock on by five minutes, so that tries put off until later fall
        // due. Only b and c are ever taken, hence the 2.
        cloud.clock.now += 5 * 60_000;
        await objectsIn("own");
        return taken.size;
      },
      { interval: 1 },
    )
    .toBe(2);
});

test("the administrator sees why copies fail, and a mended bucket gets them at once", async () => {
  const { admin, member, shared, objectsIn } = await setUp();
  const copies = async () => (await admin.get("/v1/storage/")).body.copies;
  // Unlike the account's route, this one saves the bucket even though its trial fails, and keeps
  // the reason.
  await admin.put("/v1/storage/", { ...shared, access_key_id: "wrong" });
  // Before anything was copied.
  expect(await copies()).toEqual({ waiting: 0, error: "The bucket refused these credentials." });
  await uploadConversation(member, { id: "his" });
  expect(await objectsIn("shared")).toEqual({});
  expect(await copies()).toEqual({ waiting: 1, error: "The bucket refused these credentials." });
  // The save calls retry, so the waiting copy goes out on the next run without the clock being
  // moved.
  await admin.put("/v1/storage/", shared);
  expect(Object.keys(await objectsIn("shared"))).toEqual(["his.enc"]);
  expect(await copies()).toEqual({ waiting: 0, error: null });
});

test("a bucket that refuses the service is not saved", async () => {
  const { admin, own, objectsIn } = await setUp();
  // Each call replaces single fields of a working bucket, so a refusal can only come from the
  // field that was changed.
  const save = async (more: object) => (await admin.put("/v1/auth/storage-config", { ...own, ...more })).body;
  expect((await save({ accessKeyId: "wrong" })).message).toMatch(/^Nothing was saved.* refused these/);
  expect((await save({ bucket: "missing" })).message).toMatch(/no bucket of that name/);
  expect((await admin.get("/v1/auth/storage-config")).body.storageConfig).toBeNull();
  // The list is evaluated in order, so the bucket is looked at after the save. It is empty: the
  // trial before saving leaves nothing behind.
  expect([await save({}), await objectsIn("own")]).toEqual([{}, {}]);
});

// The ways to name this computer or its own network: by number, by name, link-local, in IPv6, and
// in hexadecimal, where 0x7f is 127 and the last part fills the remaining three bytes.
test.each([
  "http://127.0.0.1:9000",
  "http://localhost",
  "http://169.254.169.254",
  "http://[::1]",
  "http://0x7f.1",
])("only an administrator's endpoint may be %s", async (endpoint) => {
  // Sent by the member, since the administrator may use such endpoints, as the tests above do with
  // their local servers.
  const { member, own } = await setUp();
  const { body } = await member.put("/v1/auth/storage-config", { ...own, endpoint });
  expect(body.message).toMatch(/must be a public address/);
});
