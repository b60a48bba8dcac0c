/** For tests: a daemon client whose replies are written down beforehand and that notes what it was asked. */
import type { DaemonArgs, DaemonReply, DaemonSubscription, IpcClient } from "../driftwellIpcClient.ts";

/** The client as it is beneath the types of the commands: it sends and receives whatever a test says. */
export interface UntypedClient {
  request(command: string, args?: DaemonArgs, timeoutMs?: number): Promise<DaemonReply>;
  subscribe(
    command: string,
    args?: DaemonArgs,
    onEvent?: (event: DaemonReply) => void,
    options?: { readonly onClose?: () => void },
  ): Promise<DaemonReply & DaemonSubscription>;
  negotiatedProtocolVersion(): number | undefined;
}
export const withoutTypes = (client: IpcClient) => client as unknown as UntypedClient;
export const withTypes = (client: Partial<UntypedClient>) => client as unknown as IpcClient;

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
  const client: UntypedClient = {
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
      };
    },
    negotiatedProtocolVersion: () => 2,
  };
  return { client: withTypes(client), sent, subscriptions, commands: () => sent.map(([command]) => command) };
}
