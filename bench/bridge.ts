/** What counting every call costs the bridge: the whole way of a call but for the browser's own part of it. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createBridgeRegistration, type RegistrationOptions } from "#core/bridge/registration.ts";
import { dataPath } from "#core/paths.ts";
import { MAX_LEDGER_EVENTS, recordGuiUsageEvent } from "#core/runtime/usage/clickCounts.ts";
import { createFakeShell } from "#core/shell/testing/fakeShell.ts";
import { createWire } from "#desktop/shell/page/wire.ts";
import { compare, type Row } from "./row.ts";

/**
 * The name of the row spells this number out, so the two must change together.
 */
const CALLS = 1000;
/**
 * Serves as the window's entry and as the sender's address of each call, so that the two agree.
 */
const PAGE = "https://window.example/";

/**
 * Without countCall the option is left out altogether and the registration counts in its own way;
 * with it, the given function takes the place of that counting.
 */
function openBridge(userData: string, countCall?: RegistrationOptions["countCall"]) {
  const shell = createFakeShell({ userData });
  const window = shell.openWindow();
  createBridgeRegistration({ shell, ...(countCall && { countCall }) })(window, { rendererEntry: PAGE });
  const { pack, unpack } = createWire();
  // Packs and unpacks the question and then the answer, so that a call pays for the wire in both
  // directions although everything runs in one process.
  const call = async (channel: string) => {
    const asked = unpack(pack({ id: 1, channel })) as { channel: string; payload?: unknown };
    return unpack(pack(await shell.call(asked.channel, asked.payload, { url: PAGE })));
  };
  return {
    shell,
    callOften: async () => {
      // One call after another: each waits for the answer to the one before.
      for (let count = 0; count < CALLS; count++) await call("system.getVersion");
    },
  };
}

export async function run(): Promise<Row[]> {
  const userData = mkdtempSync(join(tmpdir(), "corvane-bench-"));
  const counted = openBridge(userData);
  const uncounted = openBridge(userData, () => {});
  const ledgerPath = dataPath(counted.shell, "usageLedger");
  // The ledger is filled to its maximum before the timing starts, so that the counted side works
  // with a full one from its first call.
  for (let count = 0; count < MAX_LEDGER_EVENTS; count++) recordGuiUsageEvent({}, { ledgerPath });
  const what = "1,000 bridge calls, full usage ledger / no ledger";
  const row = await compare(what, 1.2, counted.callOften, uncounted.callOften, 31);
  // The folder stays until the process ends, so a ledger write that comes after the last call
  // still finds it. An exit handler cannot wait for a promise, hence the synchronous removal.
  process.once("exit", () => rmSync(userData, { recursive: true, force: true }));
  return [row];
}
