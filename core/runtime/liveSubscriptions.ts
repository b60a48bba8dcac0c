/**
 * At most one live subscription for each id. Who subscribes again or leaves while one still opens is heard:
 * the late connection is closed, and its events count for nothing.
 */
import type { DaemonReply, DaemonSubscription, IpcClient } from "./driftwellIpcClient.ts";

export interface LiveSubscriptions {
  open(id: string): Promise<void>;
  close(id: string): void;
}

export function createLiveSubscriptions(options: {
  client: IpcClient;
  command: string;
  argsOf: (id: string) => Record<string, unknown>;
  onEvent: (event: DaemonReply) => void;
  /** The daemon has ended one that was in use. */
  onLost?: (id: string) => void;
}): LiveSubscriptions {
  const { client, command, argsOf, onEvent, onLost = () => {} } = options;
  const current = new Map<string, { subscription?: DaemonSubscription }>();

  function close(id: string): void {
    current.get(id)?.subscription?.close();
    current.delete(id);
  }

  return {
    close,
    async open(id) {
      close(id);
      const own: { subscription?: DaemonSubscription } = {};
      const isCurrent = () => current.get(id) === own;
      current.set(id, own);
      try {
        const subscription = await client.subscribe(
          command,
          argsOf(id),
          (event) => {
            if (isCurrent()) onEvent(event);
          },
          {
            onClose() {
              if (!isCurrent()) return;
              current.delete(id);
              onLost(id);
            },
          },
        );
        if (isCurrent()) own.subscription = subscription;
        else subscription.close();
      } catch (failure) {
        if (isCurrent()) current.delete(id);
        throw failure;
      }
    },
  };
}
