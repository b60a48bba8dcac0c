/** Who wants to hear about what: subscribers by the id of the thing that they follow. */
import type { Subscriber } from "../family.ts";

export function createTopics() {
  const followers = new Map<string, Set<Subscriber>>();
  const of = (id: string): readonly Subscriber[] => [...(followers.get(id) ?? [])];
  return {
    of,
    follow(id: string, subscriber: Subscriber, onLeave: () => void = () => {}): void {
      const all = followers.get(id) ?? new Set();
      followers.set(id, all.add(subscriber));
      subscriber.onClose(() => {
        all.delete(subscriber);
        if (all.size === 0 && followers.get(id) === all) followers.delete(id);
        onLeave();
      });
    },
    tell(id: string, event: Record<string, unknown>): void {
      for (const subscriber of of(id)) subscriber.send(event);
    },
  };
}
