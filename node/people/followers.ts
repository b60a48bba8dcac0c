/** Who follows a room or a whiteboard live. The right to hear is asked anew for each event: it can be taken away. */
import type { Listener, Reply } from "../commands.ts";
import type { Caller } from "./types.ts";

type Follower = Caller & { readonly listener: Listener };

export function createFollowers(mayRead: (accountId: string, id: string) => boolean) {
  const followers = new Map<string, Set<Follower>>();
  const of = (id: string): readonly Follower[] => [...(followers.get(id) ?? [])];

  const due: { id: string; event: Reply; whom: readonly Follower[] | undefined }[] = [];

  /** Ending a follower is news itself. It waits its turn, or a long row of them would overflow the stack. */
  function tell(id: string, event: Reply, whom?: readonly Follower[]): void {
    if (due.push({ id, event, whom }) > 1) return;
    try {
      for (const news of due)
        for (const { accountId, listener } of news.whom ?? of(news.id)) {
          if (mayRead(accountId, news.id)) listener.send(news.event);
          else listener.end();
        }
    } finally {
      due.length = 0;
    }
  }

  return {
    follow(id: string, caller: Caller, listener: Listener, onLeave = () => {}): void {
      const follower = { ...caller, listener };
      const all = followers.get(id) ?? new Set();
      followers.set(id, all.add(follower));
      listener.onClose(() => {
        all.delete(follower);
        if (all.size === 0 && followers.get(id) === all) followers.delete(id);
        onLeave();
      });
    },

    tell: (id: string, event: Reply) => tell(id, event),

    /**
     * Nothing in a command tells which window of a computer it comes from. One that is alone there is its sender;
     * of several, each gets it.
     */
    tellOthers(id: string, event: Reply, sender: Caller): void {
      const others = of(id).filter(({ deviceId }) => deviceId !== sender.deviceId);
      tell(id, event, of(id).length - others.length > 1 ? of(id) : others);
    },
  };
}
