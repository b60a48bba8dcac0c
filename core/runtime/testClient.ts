/** For tests: a daemon client whose replies are written down beforehand and that notes what it was asked. */
import type { DaemonArgs, DaemonReply, IpcClient } from "./driftwellIpcClient.ts";

type Reply = DaemonReply | Error | ((args: DaemonArgs) => DaemonReply);

/** The replies of each command; of a list, each call takes the next and the last one stays. */
export function createTestClient(replies: Record<string, Reply | Reply[]> = {}) {
  const sent: [command: string, args: DaemonArgs, timeoutMs?: number][] = [];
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
    subscribe: () => Promise.reject(new Error("No subscription was planned.")),
    negotiatedProtocolVersion: () => 2,
  };
  return { client, sent, commands: () => sent.map(([command]) => command) };
}
