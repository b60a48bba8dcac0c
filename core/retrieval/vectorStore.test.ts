/*
 * Checks the index from the bottom up: word vectors, chunks, the encrypted file, and then search
 * with and without the sqlite-vec engine. Stores with a path write into a temporary folder and are
 * opened again through `reopen`, which shows what really reached the disk; the others live in
 * memory. The exact scan serves as the measure for the engine, so the two are fed the same
 * documents and compared. Failures are brought about by a replaced `open` or `upsert`.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { mkdir, open, rename, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sodium from "sodium-native";
import { afterAll, expect, test } from "vitest";
import { cosineSimilarity, embedText } from "#node/embedding.ts";
import { chunkText } from "./documents.ts";
import { createSqliteVecEngine } from "./sqliteVecEngine.ts";
import { dedupeSources } from "./types.ts";
import { createVectorStore, type VectorStoreOptions } from "./vectorStore.ts";

const folder = mkdtempSync(join(tmpdir(), "index-"));
const key = Buffer.alloc(32, 7);
let count = 0;
/**
 * Names a folder that does not exist yet, such as `0/index.json` and then `1/index.json`, so the
 * store has to create it and no two tests share a file.
 */
const newPath = () => join(folder, `${count++}`, "index.json");
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * `fileKey` opens what is there, while `encryptionKey` is for what the store writes later. Passing
 * another `fileKey` therefore tries the wrong key on the file.
 */
const reopen = async (storePath: string, options: VectorStoreOptions = {}, fileKey = key) => {
  const store = createVectorStore({ storePath, encryptionKey: key, ...options });
  await store.load(readFileSync(storePath), fileKey);
  return store;
};

test("a text's vector comes from the digests of its words", () => {
  // SHA-1 of "hello" begins aa f4 c6 1d dc, of "k" 13 fb d7 9c 3d: bucket 0x1d up, bucket 0x9c down.
  const vector = embedText("Hello, HELLO \u212a!");
  const entries = vector.flatMap((value, bucket) => (value === 0 ? [] : [[bucket, value]]));
  expect(entries).toEqual([
    [0x1d, 2 / Math.sqrt(5)],
    [0x9c, -1 / Math.sqrt(5)],
  ]);
  expect(cosineSimilarity(vector, vector)).toBeCloseTo(1, 12);
  expect(embedText("…").every((value) => value === 0)).toBe(true);
});

test("chunks overlap, and a text of one chunk stays whole", () => {
  const text = Array.from({ length: 1600 }, (_, at) => String.fromCharCode(97 + (at % 26))).join("");
  expect(chunkText(` ${text.slice(0, 800)}\r\n`)).toEqual([text.slice(0, 800)]);
  // Chunks are 800 characters long and start 700 apart, so neighbours share 100. For 1,600
  // characters the starts are 0, 700 and 1,400, and the last chunk has the 200 that remain.
  expect(chunkText(text)).toEqual([text.slice(0, 800), text.slice(700, 1500), text.slice(1400)]);
  expect(chunkText(" \n")).toEqual([]);
});

test("the file is a plain secret box of the documents, opens again and gives the same answers", async () => {
  const storePath = newPath();
  const store = createVectorStore({ storePath, encryptionKey: key, now: () => "2027-01-02T03:04:05.678Z" });
  // The text looks like a piece of the file's own JSON, so it would break the structure if it were
  // not escaped.
  await store.addDocument({ sourceId: "/a", sourceTitle: "A", text: 'Geese, "},{"sourceId":"x' });
  await store.addDocument({ sourceId: "/b", text: "Grey geese fly south" });
  // A blank text has no chunks, yet its source is still recorded.
  await store.addDocument({ sourceId: "/c", text: "   " });

  const { nonce, ciphertext } = JSON.parse(readFileSync(storePath, "utf8"));
  const box = Buffer.from(ciphertext, "hex");
  // A secret box is 16 bytes longer than its content, for the authentication tag.
  const plain = Buffer.alloc(box.length - 16);
  expect(sodium.crypto_secretbox_open_easy(plain, box, Buffer.from(nonce, "hex"), key)).toBe(true);
  expect(JSON.parse(plain.toString())).toMatchObject({
    documents: [
      {
        sourceId: "/a",
        sourceTitle: "A",
        chunks: [{ chunkIndex: 0, vector: embedText("geese sourceid x") }],
      },
      { sourceId: "/b", sourceTitle: "/b" },
      { sourceId: "/c", chunks: [] },
    ],
    lastIndexedAt: "2027-01-02T03:04:05.678Z",
  });
  expect(statSync(storePath).mode & 0o777).toBe(0o600);

  const again = await reopen(storePath, { engine: createSqliteVecEngine() });
  const [found] = await again.query("which geese fly?");
  const [before] = await store.query("which geese fly?");
  expect(found).toMatchObject({ sourceId: "/b", chunkIndex: 0, text: "Grey geese fly south" });
  // Equal to five decimals only, because the engine keeps 32-bit floats and the exact scan does
  // not.
  expect(found?.score).toBeCloseTo(before?.score ?? 0, 5);
  expect(await again.listSources()).toEqual(await store.listSources());
  expect(await again.stats()).toEqual({ ...(await store.stats()), engine: "sqlite-vec" });
  await expect(reopen(storePath, {}, Buffer.alloc(32, 8))).rejects.toThrow("could not be decrypted");
  // A file that was cut short must fail with the same message as a wrong key, not with a JSON
  // error.
  writeFileSync(storePath, readFileSync(storePath, "utf8").slice(0, -300));
  await expect(reopen(storePath)).rejects.toThrow("could not be decrypted");
});

test("the engine and the exact scan find the same, in all sources and in one", async () => {
  const words = Array.from({ length: 300 }, (_, at) => `word${at}`);
  // Picks words by a fixed formula, so every run gets the same texts. For seed 0 the first are
  // word0, word7, word28 and word63.
  const text = (seed: number) =>
    Array.from({ length: 900 }, (_, at) => words[(seed * 31 + at * at * 7) % 300]).join(" ");
  const exact = createVectorStore();
  const engine = createVectorStore({ engine: createSqliteVecEngine() });
  for (const store of [exact, engine]) {
    for (let seed = 0; seed < 40; seed++) await store.addDocument({ sourceId: `s${seed}`, text: text(seed) });
    // Replaces "s3" by the text that the query below is cut from, so it must come first; a
    // leftover of the old text would show up as a difference between the stores.
    await store.addDocument({ sourceId: "s3", text: text(41) });
    await store.removeDocument({ sourceId: "s4" });
  }
  const found = async (store: typeof exact, sourceId?: string) =>
    (await store.query(text(41).slice(100, 600), { limit: 12, sourceId })).map(
      (match) => `${match.sourceId} ${match.chunkIndex} ${match.score.toFixed(4)}`,
    );
  expect(await found(engine)).toEqual(await found(exact));
  expect((await found(engine))[0]).toMatch(/^s3 /);
  expect(await found(engine, "s9")).toEqual(await found(exact, "s9"));
  expect(await found(engine, "s9")).not.toEqual([]);
  expect(await found(engine, "s4")).toEqual([]);
  for (const store of [exact, engine]) {
    // A text without words has a vector of zeros, which has no neighbours, and a limit below 1
    // asks for none.
    expect(await store.query("…")).toEqual([]);
    expect(await store.query("word1", { limit: -1 })).toEqual([]);
  }
});

test("an unchanged text costs nothing and keeps its title; sources are named once", async () => {
  const storePath = newPath();
  const store = createVectorStore({ storePath, encryptionKey: key });
  // 1,800 characters, or 1,799 once trimmed, make three chunks, which start at 0, 700 and 1,400.
  await store.addDocument({ sourceId: "/a", sourceTitle: "Old", text: "geese ".repeat(300) });
  const written = readFileSync(storePath);
  expect(await store.addDocument({ sourceId: "/a", sourceTitle: "New", text: "geese ".repeat(300) })).toEqual(
    {
      indexed: true,
      changed: false,
      chunkCount: 3,
    },
  );
  // Equal bytes show that the second call left the file alone, new title included.
  expect(readFileSync(storePath)).toEqual(written);
  const matches = await store.query("geese");
  expect(matches).toHaveLength(3);
  expect(dedupeSources(matches)).toEqual([{ id: "/a", title: "Old" }]);
});

test("what could not be written or searched for is made up for at the next change", async () => {
  const storePath = newPath();
  let isFull = true;
  const fs = {
    mkdir,
    rename,
    rm,
    open: (async (...args: Parameters<typeof open>) => {
      if (isFull) throw Object.assign(new Error("no space left"), { code: "ENOSPC" });
      return open(...args);
    }) as typeof open,
  };
  const engine = createSqliteVecEngine();
  // Kept to be put back later. It may be taken off the engine because it does not use `this`.
  const { upsert } = engine;
  const store = createVectorStore({ storePath, encryptionKey: key, engine, fs });
  const add = () => store.addDocument({ sourceId: "/a", text: "Grey geese" });
  await expect(add()).rejects.toThrow("no space left");
  isFull = false;
  // The failed call had already taken the document into memory, so its text counts as unchanged
  // now. The call still has to write, or the document would be lost at the next start.
  expect(await add()).toMatchObject({ changed: false });
  expect(await (await reopen(storePath)).query("geese")).toHaveLength(1);

  engine.upsert = () => {
    throw new Error("database is busy");
  };
  await expect(store.addDocument({ sourceId: "/b", text: "White swans" })).rejects.toThrow("busy");
  engine.upsert = upsert;
  // A change to another source is enough to make up for the failed one: "/b" can be found
  // afterwards, and the file lists it.
  await store.removeDocument({ sourceId: "/a" });
  expect(await store.query("swans")).toHaveLength(1);
  expect(await (await reopen(storePath)).listSources()).toMatchObject([{ sourceId: "/b" }]);
});

test("a match brings what stands around it", async () => {
  const store = createVectorStore();
  // Repeats "012345678 " 400 times. The last blank is trimmed off below, as the store trims a text
  // too, so the pieces can be compared with `whole`.
  const text = Array.from({ length: 4000 }, (_, at) => (at % 10 === 9 ? " " : String(at % 10))).join("");
  const whole = `${text.slice(0, 2000)} geese ${text.slice(2000)}`.trim();
  await store.addDocument({ sourceId: "/a", text: whole });
  // 10,000 is more than the text has, so text and surroundings together must give all of it,
  // without repeating the characters that chunks share.
  for (const { text: found, before = "", after = "" } of await store.query("geese", { surroundings: 10_000 }))
    expect(before + found + after).toBe(whole);
  // "geese" stands at 2,001, in the chunk from 1,400 to 2,200 alone. Its neighbours start at 700
  // and end at 2,900, so whole chunks add 700 characters on either side where 500 were asked for.
  const [{ before = "", after = "" } = {}] = await store.query("geese", { surroundings: 500 });
  expect([before.length, after.length]).toEqual([700, 700]);
});
