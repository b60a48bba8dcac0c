/** What happens in a room, from its event stream. */
import { useState } from "react";
import type { RoomActivityEvent } from "#common/api/people/rooms.ts";
import { useEventStream } from "../../../lib/useEventStream.ts";
import { activityUrl } from "./api.ts";

/**
 * Keeps the latest events of a room in memory and lists them, oldest first, under the state of the
 * connection.
 */
const KEPT_EVENTS = 20;

export function RoomLiveActivity({ roomId }: { roomId: string }) {
  const [events, setEvents] = useState<(RoomActivityEvent & { key: number })[]>([]);
  const isLive = useEventStream<RoomActivityEvent>(activityUrl(roomId), (event) => {
    // Keys go on from the last one, so they stay unique after the cut: with 1 to 20 kept, the next
    // event gets 21 and key 1 drops out.
    if (event)
      setEvents((all) => [...all, { ...event, key: (all.at(-1)?.key ?? 0) + 1 }].slice(-KEPT_EVENTS));
  });

  return (
    <div className="note">
      <p role="status">{isLive ? "● Live" : "○ Reconnecting"}</p>
      {events.length === 0 && <p>No activity yet</p>}
      {events.map(({ key, at, kind }) => (
        <p key={key}>
          {new Date(at).toLocaleTimeString()} {kind}
        </p>
      ))}
    </div>
  );
}
