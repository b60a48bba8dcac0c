/** Changes a vault without end and says on its output what it was told is stored. Started by the kill loop. */
import { writeSync } from "node:fs";
import { createInMemoryKeystore } from "../../identity/keystore.ts";
import { createVaultStore } from "../store.ts";

const { dir, vaultId, account, seed, round } = JSON.parse(process.argv[2] ?? "{}");
const keystore = createInMemoryKeystore();
await keystore.setSecret(account, seed);
const store = createVaultStore({ dir, keystore });
// The first opening compiles what the changes need; kills during it would hit nothing.
await store.getVault(vaultId);
writeSync(1, "ready\n");
for (let at = 0; ; at++) {
  const key = `${round}.${at}`;
  const value = "x".repeat(20_000);
  await store.addFactDelta(vaultId, { key, value, updatedAt: at, deviceId: "child" });
  writeSync(1, `${key}\n`);
  if (at % 3 === 1) await store.rotateKey(vaultId);
  if (at % 3 === 2) await store.setIndex(vaultId, Buffer.alloc(500_000 + at, key));
}
