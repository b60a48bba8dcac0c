/** Offers the agent browser to the daemon as a tool of its agents, for as long as the application runs. */

import { cutText } from "#common/normalise.ts";
import type { DaemonReply, DaemonSubscription, IpcClient } from "../runtime/driftwellIpcClient.ts";
import type { BrowserHost } from "./host.ts";
import type { BrowserToolResult } from "./types.ts";

export const BROWSER_TOOL_NAMES = [
  "browser__navigate",
  "browser__read",
  "browser__find",
  "browser__click",
  "browser__type",
  "browser__select",
  "browser__scroll",
  "browser__wait",
  "browser__switch_tab",
] as const;

export interface ToolHostClientOptions {
  readonly client: Pick<IpcClient, "subscribe">;
  readonly host: Pick<BrowserHost, "execute" | "runStopped">;
  readonly hostId: string;
  readonly retryMs?: number;
}

/**
 * One attempt to register and what came of it. The object itself serves as its identity: callbacks
 * compare it with `current` to learn whether they still matter. `subscription` is missing until
 * the daemon has accepted.
 */
interface Connection {
  subscription?: DaemonSubscription;
  /** Calls that came in the same moment as the daemon's yes. */
  readonly early: DaemonReply[];
}

export function createToolHostClient({ client, host, hostId, retryMs = 5_000 }: ToolHostClientOptions) {
  // Shared by all connections, so a call that is sent again after a reconnection does not run
  // twice at the same time.
  const inFlight = new Set<string>();
  let running = false;
  let current: Connection | undefined;
  let retry: NodeJS.Timeout | undefined;

  // Passes a stopped run on to the host, or carries out a call and sends back its result. Other
  // events, ids that are not text and calls already in flight are dropped without an answer.
  async function handle(connection: Connection, line: DaemonReply): Promise<void> {
    const { event, callId, agentId, command, flagged, confirmAddress, deadlineMs } = line;
    const runId = cutText(line.runId, 128);
    if (event === "agent.run.stopped") return host.runStopped(runId);
    if (event !== "agent.tool.call" || typeof callId !== "string" || inFlight.has(callId)) return;
    inFlight.add(callId);
    // A rejection becomes an ordinary failed result, so the id is freed and the daemon still gets
    // an answer.
    const result: BrowserToolResult = await host
      .execute({
        runId,
        agentId: cutText(agentId, 256),
        command,
        flagged: flagged === true,
        confirmAddress: confirmAddress === true,
        deadlineMs,
      })
      .catch(() => ({ ok: false, error: "target_not_found" }));
    inFlight.delete(callId);
    // No other connection knows of the call.
    if (connection === current) connection.subscription?.send("AGENT_TOOL_HOST_RESULT", { callId, result });
  }

  function lose(connection: Connection): void {
    // A connection that has been stopped or replaced may report its end late, and must not start
    // another attempt.
    if (connection !== current) return;
    current = undefined;
    // `unref` keeps a waiting attempt from holding the process open.
    retry = setTimeout(() => void connect(), retryMs).unref();
  }

  async function connect(): Promise<void> {
    // One attempt or connection at a time: a second `start` while one exists changes nothing.
    if (!running || current) return;
    clearTimeout(retry);
    const connection: Connection = { early: [] };
    // Set before the wait, so that `stop` can disown an attempt that is still opening.
    current = connection;
    try {
      const subscription = await client.subscribe(
        "AGENT_TOOL_HOST_REGISTER",
        { hostId, tools: BROWSER_TOOL_NAMES },
        (line) => {
          if (connection.subscription) void handle(connection, line);
          else connection.early.push(line);
        },
        { onClose: () => lose(connection) },
      );
      // The attempt was stopped or lost during the wait, so the subscription that came too late is
      // closed unused.
      if (connection !== current) return subscription.close();
      connection.subscription = subscription;
      // The subscription is in place by now, so the results of these calls can be sent.
      for (const line of connection.early) void handle(connection, line);
    } catch {
      // A failed attempt counts as a loss, so the next one follows after `retryMs`.
      lose(connection);
    }
  }

  return {
    /** Resolves when the first attempt has ended, with or without a daemon. */
    start(): Promise<void> {
      running = true;
      return connect();
    },
    stop(): void {
      running = false;
      clearTimeout(retry);
      current?.subscription?.close();
      current = undefined;
    },
  };
}
