/** For tests: a service with a local vendor, and accounts that send turns to it. */
import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, beforeEach, expect } from "vitest";
import {
  type ReceivedQuestion,
  startTestVendors,
  TEST_KEY,
  type TestVendors,
} from "#node/vendors/testing/testVendors.ts";
import { createServersModels } from "../../../services/assistant/vendorModels.ts";
import { type Reply, register, startTestCloud, type TestCloud } from "../../../testing/testCloud.ts";

export const keysFor = (...vendors: string[]) =>
  Object.fromEntries(vendors.map((vendor) => [vendor, { api_key: TEST_KEY }]));

export const attachment = (name: string, type: string, content: string | Buffer) => ({
  name,
  type,
  content_base64: `data:${type};base64,${Buffer.from(content).toString("base64")}`,
});

/** The events of a stream; `event` is the name of those that have one. */
export const eventsOf = ({ text }: Pick<Reply, "text">): Reply["body"][] =>
  [...text.matchAll(/^(?:event: (.*)\n)?data: (.*)$/gm)].map(([, event, data = ""]) => ({
    ...(event && { event }),
    ...JSON.parse(data),
  }));

const TURN = { prompt: "What is it?", mode: "single", session_id: "s1", endpoints: keysFor("openai") };

export type ChatUser = Awaited<ReturnType<ReturnType<typeof setUpChatScene>["newUser"]>>;

/** Registers its own hooks. Whatever the service logs fails the file: no test here expects a fault. */
export function setUpChatScene(env: NodeJS.ProcessEnv = {}, answer?: Parameters<typeof startTestVendors>[0]) {
  const logged: string[] = [];
  let origin = "";
  const scene = {
    vendors: undefined as unknown as TestVendors,
    cloud: undefined as unknown as TestCloud,
    logged: logged as readonly string[],
    lastQuestion: () => scene.vendors.questions.at(-1) as ReceivedQuestion,

    async newUser() {
      // Registrations are limited by the minute.
      scene.cloud.clock.now += 5_000;
      const account = await register(scene.cloud, `${randomUUID()}@example.org`);
      const cookie = [...account.cookies].map(([name, value]) => `${name}=${value}`).join("; ");
      return {
        ...account,
        /** A turn with a key for OpenAI, unless the body says otherwise. */
        ask: (body: object = {}, headers: Record<string, string> = {}) =>
          account.send("POST", "/v1/orchestrate", { ...TURN, ...body }, headers),
        /** The response over a real connection, as soon as it begins: for a stream that the test reads or drops. */
        open: async (path: string, body?: object, signal: AbortSignal | null = null) =>
          fetch(origin + path, {
            headers: { cookie, "content-type": "application/json" },
            ...(body && { method: "POST", body: JSON.stringify({ ...TURN, ...body }) }),
            signal,
          }),
        listCalls: () =>
          scene.cloud.db
            .prepare<[string], Record<string, unknown>>(
              "SELECT * FROM calls WHERE account_id = ? ORDER BY key",
            )
            .all(account.id),
      };
    },
  };

  beforeAll(async () => {
    scene.vendors = await startTestVendors(answer);
    scene.cloud = startTestCloud({
      vendorOrigins: scene.vendors.origins,
      env,
      log: (line) => logged.push(line),
    });
    ({ origin } = await scene.cloud.openLine());
  });
  beforeEach(() => {
    scene.vendors.reset();
    // The models of the test before are known for a while.
    scene.cloud.use(createServersModels).forget();
  });
  afterAll(async () => {
    await scene.cloud.close();
    await scene.vendors.stop();
    expect(logged.filter((line) => line.includes("failed"))).toEqual([]);
  });
  return scene;
}
