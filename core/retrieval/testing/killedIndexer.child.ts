/** Indexes new conversations without end, also under new vault keys. Started by the test beside it. */
import { writeSync } from "node:fs";
import { join } from "node:path";
import { createInMemoryKeystore } from "../../identity/keystore.ts";
import { createVaultStore } from "../../vault/store.ts";
import { conversation } from "../../vault/testing/testDevice.ts";
import { createIndexer } from "../indexer.ts";
import { createVaultBackedVectorStore } from "../vaultBackedStore.ts";

const { dir, vaultId, account, seed, round } = JSON.parse(process.argv[2] ?? "{}");
const keystore = createInMemoryKeystore();
await keystore.setSecret(account, seed);
const vaultStore = createVaultStore({ dir, keystore });
const storePath = join(dir, "retrieval-index.enc.json");
const vectorStore = createVaultBackedVectorStore({ vaultStore, storePath });
const indexer = createIndexer({ vaultStore, vectorStore, emit: () => undefined });
await indexer.reindex();
// Written synchronously, so the line has left this process before the next step starts and a kill
// cannot swallow it.
writeSync(1, "ready\n");
// A name is printed only after `reindex` has returned, so whoever reads the output may expect that
// conversation in the index.
for (let at = 0; ; at++) {
  const name = `goose${round}x${at}`;
  await vaultStore.addBundle(vaultId, conversation(name, `${name} flies south. ${"x ".repeat(2_000)}`));
  await indexer.reindex();
  writeSync(1, `${name}\n`);
  // Goes on to a new key when `at` is 1, 4, 7 and so on; the other rounds only add.
  if (at % 3 !== 1) continue;
  await vaultStore.rotateKey(vaultId);
  await vectorStore.followKey();
}
