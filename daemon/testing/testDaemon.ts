/** For tests: the real daemon in a folder of its own, with model vendors that answer as the test says. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { KeyVendorId } from "#common/vendors.ts";
import { createDriftwellIpcClient } from "#core/runtime/driftwellIpcClient.ts";
import { createInMemoryKeystore } from "#node/keystore.ts";
import { type ReceivedQuestion, startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { startDaemon } from "../index.ts";

const NOWHERE = "http://127.0.0.1:9";

type Answer = NonNullable<Parameters<typeof startTestVendors>[0]>;

export async function startTestDaemon(answer: Answer = ({ turns }) => `Heard: ${turns.at(-1)?.content}`) {
  const folder = mkdtempSync(join(tmpdir(), "daemon-"));
  const endpoint = join(folder, "socket");
  const tokenPath = join(folder, "home", "ipc-token");
  const secrets = createInMemoryKeystore();
  const logged: string[] = [];
  let respond = answer;
  const vendors = await startTestVendors((question) => respond(question));
  const start = (options: object = {}) =>
    startDaemon({
      endpoint,
      tokenFile: tokenPath,
      secrets,
      origins: vendors.origins,
      log: (message) => logged.push(message),
      sentenceModel: { embed: async () => undefined, close() {} },
      ...options,
    });
  let daemon = await start();
  /** Each application has a client of its own. */
  const createClient = (timeoutMs = 30_000) => createDriftwellIpcClient({ endpoint, tokenPath, timeoutMs });
  const client = createClient();

  return {
    folder,
    endpoint,
    tokenPath,
    /** One more daemon, beside the one that runs. */
    start,
    client,
    createClient,
    logged,
    secrets,
    questions: vendors.questions as readonly ReceivedQuestion[],
    /** Who stands in for which of the vendors' own hosts. */
    hosts: vendors.hosts,
    localModels: vendors.localModels,
    /** What each vendor has today. */
    liveModels: vendors.liveModels,
    answerNext: vendors.answerNext,
    answerWith(next: Answer) {
      respond = next;
    },
    connect: (vendor: KeyVendorId = "openai") =>
      client.request("SET_VENDOR_CONNECTION", { vendor, credential: TEST_KEY }, 15_000),
    /** By default to an account whose service is out of reach. */
    async signIn(origin = NOWHERE, tokens: object = { accessToken: "access", refreshToken: null }) {
      const { port, nonce } = await client.request("START_AUTH_FLOW", { origin });
      await fetch(`http://127.0.0.1:${port}/callback`, {
        method: "POST",
        headers: { origin, "content-type": "application/json" },
        body: JSON.stringify({ ...tokens, nonce }),
      });
    },
    syncAccount: () => daemon.syncAccount(),
    async restart(options?: object, whileStopped = () => {}) {
      await daemon.stop();
      whileStopped();
      daemon = await start(options);
    },
    async stop() {
      await daemon.stop();
      await vendors.stop();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

export type TestDaemon = Awaited<ReturnType<typeof startTestDaemon>>;
