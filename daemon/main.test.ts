/*
 * Runs the built program as a child process and speaks to it through the core's client. Every
 * launch uses the same socket, token file and data folder, so each process meets what the one
 * before it left behind. start() waits until the daemon reports that it is ready, while launch()
 * alone serves for a process that is expected to exit. The last child is remembered, so that it
 * can be killed before the folder is deleted.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createDriftwellIpcClient, createRuntimeStatusProvider } from "#core/runtime/driftwellIpcClient.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { buildPrograms } from "./testing/testPrograms.ts";

const folder = mkdtempSync(join(tmpdir(), "dw-daemon-"));
const endpoint = join(folder, "socket");
const tokenPath = join(folder, "home", "ipc-token");
const client = createDriftwellIpcClient({ endpoint, tokenPath, timeoutMs: 10_000 });

let programs: ReturnType<typeof buildPrograms>;
let running: ChildProcess | undefined;
beforeAll(() => {
  programs = buildPrograms(join(folder, "programs"));
});
afterAll(() => {
  running?.kill("SIGKILL");
  rmSync(folder, { recursive: true, force: true });
});

function launch(): ChildProcess {
  running = spawn(join(programs.folder, "dw-daemon"), [], {
    stdio: "ignore",
    env: { ...programs.env, DRIFTWELL_IPC_ENDPOINT: endpoint, DRIFTWELL_IPC_TOKEN_FILE: tokenPath },
  });
  return running;
}

async function start(): Promise<ChildProcess> {
  const started = launch();
  await vi.waitFor(
    async () => expect((await createRuntimeStatusProvider(client)()).state).toBe("ready"),
    10_000,
  );
  return started;
}

test("the executable starts over a dead one's remains, keeps what was stored, and ends when asked", async () => {
  const first = await start();
  await client.request("CREATE_PROJECT", { title: "Geese" });
  const lost = vi.fn();
  await client.subscribe("WORK_RUNNER_EVENTS", {}, undefined, { onClose: lost });
  // Both requests are under way when the process is killed. allSettled gathers their rejections,
  // so neither goes unhandled and both can be compared.
  const cut = Promise.allSettled([
    client.request("CAPTURE", {
      client: "test",
      vendor_session_id: "s",
      payload_kind: "prompt",
      payload: "x".repeat(200_000),
    }),
    client.subscribe("OUTGOING_REQUESTS"),
  ]);
  first.kill("SIGKILL");
  const unavailable = { reason: { code: "RUNTIME_UNAVAILABLE" } };
  expect(await cut).toMatchObject([unavailable, unavailable]);
  await vi.waitFor(() => expect(lost).toHaveBeenCalledTimes(1));

  const second = await start();
  expect(await client.request("LIST_PROJECTS")).toMatchObject({ projects: [{ title: "Geese" }] });
  second.kill("SIGTERM");
  // Code 0 and no signal: the daemon handled SIGTERM and exited by itself. A process killed by the
  // signal would give a null code.
  expect(await once(second, "exit")).toEqual([0, null]);

  const db = openDatabase(dataFolderOf(tokenPath));
  // Raises the stored version by one, so the data looks as if a newer program had written it. The
  // daemon must then refuse to start, with an exit code of its own.
  db.exec("UPDATE schema_versions SET version = version + 1 WHERE module = 'history-message-ids'");
  db.close();
  expect(await once(launch(), "exit"), "after a newer version").toEqual([78, null]);
});
