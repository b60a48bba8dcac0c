/** For tests: a daemon client whose replies are written down beforehand and that notes what it was asked. */
import type { DaemonArgs, DaemonReply, DaemonSubscription, IpcClient } from "../driftwellIpcClient.ts";

type Reply = DaemonReply | Error | ((args: DaemonArgs) => DaemonReply);

/** A subscription as the daemon's side holds it. */
export interface TestSubscription {
  readonly command: string;
  readonly args: DaemonArgs;
  /** Set by the subscriber's `close`. */
  closed: boolean;
  send(event: DaemonReply): void;
  end(): void;
}

/** The replies of each command; of a list, each call takes the next and the last one stays. */
export function createTestClient(replies: Record<string, Reply | Reply[]> = {}) {
  const sent: [command: string, args: DaemonArgs, timeoutMs?: number][] = [];
  const subscriptions: TestSubscription[] = [];
  const client: IpcClient = {
    async request(command, args = {}, timeoutMs) {
      // What goes over the wire has no fields without a value.
      const written = JSON.parse(JSON.stringify(args)) as DaemonArgs;
      sent.push(timeoutMs === undefined ? [command, written] : [command, written, timeoutMs]);
      const planned = replies[command] ?? {};
      const reply = Array.isArray(planned) ? (planned.length > 1 ? planned.shift() : planned[0]) : planned;
      if (reply instanceof Error) throw reply;
      return typeof reply === "function" ? reply(written) : (reply ?? {});
    },
    async subscribe(command, args = {}, onEvent = () => {}, { onClose = () => {} } = {}) {
      const own: TestSubscription = {
        command,
        args,
        closed: false,
        send(event) {
          try {
            if (!own.closed) onEvent(event);
          } catch {
            // As the real client does.
          }
        },
        end: () => void (own.closed || onClose()),
      };
      subscriptions.push(own);
      const ready = await client.request(command, args);
      return {
        ...ready,
        close() {
          own.closed = true;
        },
        send: () => !own.closed,
      } satisfies DaemonSubscription;
    },
    negotiatedProtocolVersion: () => 2,
  };
  return { client, sent, subscriptions, commands: () => sent.map(([command]) => command) };
}
