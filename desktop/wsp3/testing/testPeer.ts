/**
 * For tests: one device in a process of its own. Prints the port it listens on and the size and digest of each
 * message; given another device's endpoint and a size, it has itself let into that device's vault,
 * sends a message of that many bytes and ends.
 */
import { createHash } from "node:crypto";
import { createTestDevice, removeTestDevice } from "#core/vault/testing/testDevice.ts";
import type { NewHolder } from "#core/vault/types.ts";
import { createWsp3Loader } from "#core/wsp/loader.ts";
import { createWsp3Transport } from "#core/wsp/transport.ts";

const [address = "127.0.0.1", host, port, bytes] = process.argv.slice(2);
const device = createTestDevice();
process.on("exit", () => removeTestDevice(device));
process.on("SIGTERM", () => process.exit());
/** The transport remembers for a while who holds a vault; moving its clock on ends that. */
let skippedMs = 0;
const transport = await createWsp3Transport({
  vaultStore: device.store,
  loadWsp3: createWsp3Loader(async () => (await import("../engine.ts")).peerEngine),
  host: address,
  elapsed: () => performance.now() + skippedMs,
});
const describe = (text: string) => `${text.length} ${createHash("sha256").update(text).digest("hex")}`;

if (host) {
  const empty = JSON.stringify({ type: "large", text: "" }).length;
  const message = { type: "large", text: "0123456789".repeat(4_000_000).slice(0, Number(bytes) - empty) };
  const to = await transport.dial({ host, port: Number(port) });
  const admitted = new Promise((resolve) => transport.onMessage(resolve));
  await transport.send(to, { type: "admit", holder: await device.asHolder() });
  await admitted;
  // A busy machine can keep the other process from answering until the session ends. Whoever syncs then sends again.
  await transport.send(to, message).catch(() => transport.send(to, message));
  console.log(describe(JSON.stringify(message)));
  await transport.close();
  process.exit();
}
transport.onMessage(async (message, from) => {
  if (message.type !== "admit") return console.log(describe(JSON.stringify(message)));
  await device.store.addHolder(
    (await device.store.ensurePersonalVault()).vaultId,
    message.holder as NewHolder,
  );
  skippedMs += 10_000;
  await transport.send(from, { type: "admitted" });
});
console.log(transport.port());
