/**
 * At most one live subscription for each id. Who subscribes again or leaves while one still opens is heard:
 * the late connection is closed, and its events count for nothing.
 */
import type { DaemonSubscriptionName, EventOf, Sent, SubscriptionArgs, Unread } from "./daemonCommands.ts";
import type { DaemonSubscription, IpcClient } from "./driftwellIpcClient.ts";

export interface LiveSubscriptions {
  open(id: string): Promise<void>;
  close(id: string): void;
}

/** Hears a subscription without arguments whenever the daemon is there. The returned function ends it. */
export function followDaemon<S extends DaemonSubscriptionName>(
  client: IpcClient,
  command: S,
  onEvent: (event: Unread<EventOf<S>>) => void,
  { retryMs = 2_000, onInterrupted = () => {} }: { retryMs?: number; onInterrupted?: () => void } = {},
): () => void {
  let isStopped = false;
  const live = createLiveSubscriptions({
    client,
    command,
    onEvent,
    onInterrupted,
    reopenAfterMs: retryMs,
  });
  const open = () => {
    if (!isStopped) live.open(command).catch(() => setTimeout(open, retryMs).unref());
  };
  open();
  return () => {
    isStopped = true;
    live.close(command);
  };
}

export function createLiveSubscriptions<S extends DaemonSubscriptionName>(options: {
  client: IpcClient;
  command: S;
  argsOf?: (id: string) => Sent<SubscriptionArgs<S>>;
  onEvent: (event: Unread<EventOf<S>>) => void;
  /** The daemon has ended one that was in use. */
  onLost?: (id: string) => void;
  /** Instead of telling of a lost one, opens it again, as often as it takes. */
  reopenAfterMs?: number;
  /** One that stood has ended, whether or not it is opened again. */
  onInterrupted?: () => void;
}): LiveSubscriptions {
  const { client, command, argsOf, onEvent, onLost = () => {}, reopenAfterMs } = options;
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

      async function connect(): Promise<void> {
        const subscription = await client.subscribe(
          command,
          argsOf?.(id),
          (event) => {
            if (isCurrent()) onEvent(event);
          },
          {
            onClose() {
              if (isCurrent()) options.onInterrupted?.();
              lost();
            },
          },
        );
        if (isCurrent()) own.subscription = subscription;
        else subscription.close();
      }
      function lost(): void {
        if (!isCurrent()) return;
        if (reopenAfterMs !== undefined) {
          setTimeout(() => isCurrent() && connect().catch(lost), reopenAfterMs).unref();
          return;
        }
        current.delete(id);
        onLost(id);
      }

      try {
        await connect();
      } catch (failure) {
        if (isCurrent()) current.delete(id);
        throw failure;
      }
    },
  };
}
