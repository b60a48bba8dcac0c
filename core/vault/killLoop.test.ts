import { spawn } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
import { expect, test } from "vitest";
import { conversation, createTestDevice, removeTestDevice } from "./testDevice.ts";

const LANES = 5;
const KILLS_PER_LANE = 42;

/** Plain JavaScript starts several times faster than what a loader has to translate first. */
async function childProgram(): Promise<string> {
  const outfile = join(import.meta.dirname, "../../node_modules/.cache/killLoop.child.mjs");
  await build({
    entryPoints: [join(import.meta.dirname, "killLoop.child.ts")],
    outfile,
    bundle: true,
    external: ["sodium-native", "@napi-rs/keyring"],
    minify: true,
    platform: "node",
    format: "esm",
  });
  return outfile;
}

/**
 * Kills the program at a random moment, in every other round not before it has stored something. Gives what it
 * had acknowledged by then.
 */
function runAndKill(program: string, input: Record<string, unknown> & { round: number }): Promise<string[]> {
  const child = spawn(process.execPath, [program, JSON.stringify(input)], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let said = "";
  let isDoomed = false;
  child.stdout.on("data", (text) => {
    said += text;
    if (isDoomed || said.split("\n").length < 2 + (input.round % 2)) return;
    isDoomed = true;
    setTimeout(() => child.kill("SIGKILL"), Math.random() * 60);
  });
  return new Promise((resolve, reject) => {
    child.on("close", (code, signal) =>
      signal === "SIGKILL" ? resolve(said.split("\n").slice(1, -1)) : reject(new Error(`Ended with ${code}`)),
    );
  });
}

test("a process killed at any moment loses nothing that it was told is stored", {
  timeout: 120_000,
}, async () => {
  const program = await childProgram();
  let stored = 0;
  const lane = async () => {
    const device = createTestDevice();
    const { vaultId } = await device.store.ensurePersonalVault();
    const account = `vault-device:${(await device.store.getDevice()).deviceId}`;
    const seed = await device.keystore.getSecret(account);
    const acknowledged: string[] = [];
    for (let round = 0; round < KILLS_PER_LANE; round++) {
      const store = device.restart();
      await store.addBundle(vaultId, conversation(`${round}`));
      acknowledged.push(...(await runAndKill(program, { dir: device.dir, vaultId, account, seed, round })));
      expect(await store.readBundles(vaultId)).toHaveLength(round + 1);
      const facts = await store.readFacts(vaultId);
      expect(acknowledged.filter((key) => !(key in facts))).toEqual([]);
      // At most the one that was stored but not yet acknowledged when the process was killed.
      expect(Object.keys(facts).length - acknowledged.length).toBeLessThanOrEqual(round + 1);
      await store.getIndex(vaultId);
      expect(await device.restart().ensurePersonalVault()).toEqual({ vaultId, created: false });
      expect(readdirSync(join(device.dir, "vaults"))).toEqual([`${vaultId}.json`]);
    }
    stored += acknowledged.length;
    removeTestDevice(device);
  };
  await Promise.all(Array.from({ length: LANES }, lane));
  expect(stored).toBeGreaterThanOrEqual((LANES * KILLS_PER_LANE) / 2);
});
