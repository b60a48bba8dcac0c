/** The on-device index, redaction and the context of a chat turn, beside the plain work underneath. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import Database from "better-sqlite3";
import sodium from "sodium-native";
import { load } from "sqlite-vec";
import { redact } from "#common/redaction/redaction.ts";
import { createFilesProvider } from "#core/files/filesProvider.ts";
import { createInMemoryKeystore } from "#core/identity/keystore.ts";
import { chunkText } from "#core/retrieval/documents.ts";
import { bundleToText, createIndexer } from "#core/retrieval/indexer.ts";
import { createSqliteVecEngine } from "#core/retrieval/sqliteVecEngine.ts";
import { createVaultBackedVectorStore } from "#core/retrieval/vaultBackedStore.ts";
import { createVectorStore } from "#core/retrieval/vectorStore.ts";
import { createVaultStore } from "#core/vault/store.ts";
import { conversation } from "#core/vault/testing/testDevice.ts";
import { embedText } from "#node/embedding.ts";
import { writeOwnerFile } from "#node/ownerFiles.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { compare, median, type Row, within } from "./row.ts";

const CONVERSATIONS = 500;
const WORDS = Array.from({ length: 8_000 }, (_, at) => `word${at.toString(36)}`);

let seed = 1;
const random = () => {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed / 2_147_483_647;
};
function prose(length: number): string {
  let text = "";
  while (text.length < length) text += `${WORDS[Math.floor(random() * WORDS.length)]} `;
  return text;
}

async function indexing(folder: string): Promise<Row[]> {
  const vaultStore = createVaultStore({ dir: folder, keystore: createInMemoryKeystore() });
  const { vaultId } = await vaultStore.ensurePersonalVault();
  const bundles = Array.from({ length: CONVERSATIONS }, (_, at) => conversation(`${at}`, prose(7_000)));
  for (const bundle of bundles) await vaultStore.addBundle(vaultId, bundle);

  let round = 0;
  const index = async (setIndex: typeof vaultStore.setIndex) => {
    const vectorStore = createVaultBackedVectorStore({
      vaultStore: { ...vaultStore, getIndex: async () => null, setIndex },
      storePath: join(folder, `index-${round++}.json`),
    });
    await createIndexer({ vaultStore, vectorStore, emit: () => undefined }).reindex();
  };
  const key = Buffer.alloc(32, 1);
  const plain = async () => {
    const documents = bundles.map((bundle) => {
      const text = bundleToText(bundle);
      const chunks = chunkText(text).map((chunk, chunkIndex) => ({
        chunkIndex,
        text: chunk,
        vector: embedText(chunk),
      }));
      return { sourceId: bundle.id, contentHash: sha256Hex(text), chunks };
    });
    const message = Buffer.from(JSON.stringify({ documents }));
    const box = Buffer.alloc(message.length + 16);
    sodium.crypto_secretbox_easy(box, message, Buffer.alloc(24), key);
    await writeOwnerFile(join(folder, "plain.json"), JSON.stringify({ ciphertext: box.toString("hex") }));
  };
  // The copy in the vault is made behind the indexing: its time does not count, its pauses do.
  const row = await compare(
    `Index ${CONVERSATIONS} conversations`,
    1.5,
    () => index(async () => ({})),
    plain,
    5,
  );

  const delay = monitorEventLoopDelay({ resolution: 1 });
  const pauses: number[] = [];
  for (let times = 0; times < 5; times++) {
    let copied: ReturnType<typeof vaultStore.setIndex> | undefined;
    delay.reset();
    delay.enable();
    await index((id, bytes) => {
      copied = vaultStore.setIndex(id, bytes);
      return copied;
    });
    await copied;
    delay.disable();
    pauses.push(delay.max / 1e6);
  }
  return [row, within("Longest pause of the core while indexing", median(pauses), 50)];
}

async function query(): Promise<Row> {
  const store = createVectorStore({ engine: createSqliteVecEngine() });
  const db = new Database(":memory:");
  load(db);
  db.exec("CREATE VIRTUAL TABLE bare USING vec0(embedding float[256] distance_metric=cosine)");
  const insert = db.prepare("INSERT INTO bare (rowid, embedding) VALUES (?, ?)");
  const bytes = (vector: number[]) => Buffer.from(Float32Array.from(vector).buffer);
  let row = 0n;
  for (let at = 0; at < 2_000; at++) {
    const text = prose(7_000).slice(0, 7_000);
    await store.addDocument({ sourceId: `${at}`, text });
    for (const chunk of chunkText(text)) insert.run(++row, bytes(embedText(chunk)));
  }
  const select = db.prepare("SELECT rowid, distance FROM bare WHERE embedding MATCH ? AND k = 5");
  const question = prose(60);
  const vector = bytes(embedText(question));
  const { chunkCount } = await store.stats();
  return compare(
    `Query over ${chunkCount} chunks`,
    2,
    () => store.query(question),
    () => select.all(vector),
    40,
  );
}

/** Beginnings of everything that redaction looks for, again and again. */
const HOSTILE = [
  "eyJ-",
  "eyJaaaaaaaaaaaa.",
  "4 ",
  "4111-1111-",
  "sk-",
  "AIza-",
  "a.",
  "a@a.",
  "555-",
  "1.",
  "+1",
  "token=",
];
const HOSTILE_MARKS = ["-----BEGIN PRIVATE KEY-----", "DE89 ", "0170 ", "secret "];

async function redaction(): Promise<Row> {
  const length = 100_000;
  const text = prose(length).slice(0, length);
  const slowest = { text: "", time: 0 };
  for (const start of [...HOSTILE, ...HOSTILE_MARKS]) {
    const hostile = start.repeat(length / start.length);
    redact(hostile);
    const started = performance.now();
    redact(hostile);
    const time = performance.now() - started;
    if (time > slowest.time) Object.assign(slowest, { text: hostile, time });
  }
  return compare(
    `Redact 100,000 characters of ${JSON.stringify(slowest.text.slice(0, 8))}`,
    10,
    () => redact(slowest.text),
    () => redact(text),
  );
}

async function context(folder: string): Promise<Row> {
  const entries = Array.from({ length: 100 }, (_, at) => {
    const path = join(folder, `project${at}`);
    mkdirSync(path);
    // Nothing to offer in most of them, so that the search goes on to the last.
    for (let file = 0; file < 500; file++)
      writeFileSync(join(path, `${file}.${at % 10 === 9 && file % 100 === 0 ? "ts" : "png"}`), `geese ${at}`);
    return { path, sourceType: "folder", indexedAt: "2027-01-01", fileCount: 5, symbolCount: 0 };
  });
  writeFileSync(join(folder, "indexed-paths.json"), JSON.stringify(entries));
  const provider = createFilesProvider({ choosePath: async () => null, userDataPath: folder });
  const { ours } = await compare(
    "",
    1,
    () => provider.getContext("How many geese?").then(({ text }) => text),
    () => undefined,
  );
  return within("Context of a chat turn from 100 folders", ours, 100);
}

export async function run(): Promise<Row[]> {
  const folder = mkdtempSync(join(tmpdir(), "bench-retrieval-"));
  try {
    return [...(await indexing(folder)), await query(), await redaction(), await context(folder)];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
