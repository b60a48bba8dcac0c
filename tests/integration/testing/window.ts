/** For tests: the window's core with the real daemon and a service, asked over the bridge as its page asks it. */
import { join } from "node:path";
import { expect, vi } from "vitest";
import { EVENTS } from "#core/bridge/contract/events.ts";
import {
  type Channel,
  type EventChannel,
  getMethod,
  type Payload,
  type Result,
} from "#core/bridge/contract.ts";
import { createDispatcher } from "#core/bridge/dispatcher.ts";
import { createBridgeEventBus } from "#core/bridge/eventBus.ts";
import { createHandlers } from "#core/bridge/handlers.ts";
import { type SchemaNode, validate } from "#core/bridge/schema.ts";
import { createFakeShell } from "#core/shell/testing/fakeShell.ts";
import { createDialogs } from "#core/wiring/dialogs.ts";
import { startTestDaemon } from "#daemon/testing/testDaemon.ts";
import { buildPrograms } from "#daemon/testing/testPrograms.ts";
import { desktopTokens, startTestCloud, type TestAccount } from "#service/testing/testCloud.ts";

/** `stop` fails where the daemon has logged anything. `log` hears of calls that end in an unexpected failure. */
export async function startTestWindow(log: (line: string) => void = console.error) {
  const daemon = await startTestDaemon();
  const { env } = buildPrograms(join(daemon.folder, "build/runtime"));
  vi.stubEnv("NODE_PATH", env.NODE_PATH);
  vi.stubEnv("HOME", daemon.folder);
  vi.stubEnv("DRIFTWELL_IPC_ENDPOINT", daemon.endpoint);
  vi.stubEnv("DRIFTWELL_IPC_TOKEN_FILE", daemon.tokenPath);
  const cloud = startTestCloud();
  const { origin } = await cloud.openLine();
  vi.stubEnv("CORVANE_APP_URL", origin);

  // The clients read their settings from the environment when they are loaded.
  vi.resetModules();
  const { createProviderGroups } = await import("#core/wiring/groups.ts");
  const { createStores } = await import("#core/wiring/stores.ts");
  const shell = createFakeShell({ application: daemon.folder, userData: join(daemon.folder, "user") });
  shell.answers.warning = 1;
  const heard = new Map<string, unknown[]>();
  const events = createBridgeEventBus();
  events.attachWindow(1, (channel, payload) => {
    const inShape = validate(EVENTS[channel as EventChannel].payload as SchemaNode, payload).ok;
    const name = inShape ? channel : `${channel}: ${JSON.stringify(payload)}`;
    heard.set(name, [...(heard.get(name) ?? []), payload]);
  });
  const { groups, providers } = createProviderGroups({
    shell,
    appVersion: "1.0.0",
    appUrl: origin,
    smokeTest: true,
    events,
    stores: createStores({ shell, smokeTest: true }),
    dialogs: createDialogs(shell),
    osIntegration: () => undefined,
  });
  const dispatcher = createDispatcher(createHandlers(providers()), { log });

  async function ask<C extends Channel>(
    channel: C,
    ...[payload]: [Payload<C>] extends [undefined] ? [] : [Payload<C>]
  ): Promise<Result<C>> {
    const reply = await dispatcher.dispatch(channel, payload);
    if (!reply.ok) throw new Error(`${channel}: ${reply.error.message}`);
    const [namespace = "", method = ""] = channel.split(".");
    expect(validate(getMethod(namespace, method)?.result ?? null, reply.data), channel).toMatchObject({
      ok: true,
    });
    return reply.data as Result<C>;
  }

  return {
    daemon,
    cloud,
    shell,
    groups,
    /** The payloads of all events, by their channels. */
    heard,
    dispatch: dispatcher.dispatch,
    ask,
    /** The sign-in page's part, as the browser plays it, once `account.startSignIn` has opened it. */
    async deliverTokens(account: TestAccount): Promise<void> {
      const page = new URL(shell.external.at(-1) ?? "");
      const { port, nonce } = Object.fromEntries(page.searchParams);
      await fetch(`http://127.0.0.1:${port}/callback`, {
        method: "POST",
        headers: { origin: page.origin, "content-type": "application/json" },
        body: JSON.stringify({ ...(await desktopTokens(account)), nonce }),
      });
    },
    async stop() {
      vi.unstubAllEnvs();
      await daemon.stop();
      await cloud.close();
      expect(daemon.logged).toEqual([]);
    },
  };
}

export type TestWindow = Awaited<ReturnType<typeof startTestWindow>>;
