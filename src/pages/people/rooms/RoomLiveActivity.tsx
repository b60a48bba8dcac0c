/** What happens in a room, from its event stream. */
import { useEffect, useState } from "react";
import type { RoomActivityEvent } from "#common/api/people/rooms.ts";
import { parseJson } from "#common/normalise.ts";
import { activityUrl } from "./api.ts";

const KEPT_EVENTS = 20;
const RECONNECT_MS = 3_000;

export function RoomLiveActivity({ roomId }: { roomId: string }) {
  const [isLive, setLive] = useState(false);
  const [events, setEvents] = useState<(RoomActivityEvent & { key: number })[]>([]);

  useEffect(() => {
    let source: EventSource;
    let timer: number | undefined;
    function connect() {
      source = new EventSource(activityUrl(roomId), { withCredentials: true });
      source.onopen = () => setLive(true);
      source.onmessage = ({ data }) => {
        const event = parseJson(data) as RoomActivityEvent | undefined;
        if (event)
          setEvents((all) => [...all, { ...event, key: (all.at(-1)?.key ?? 0) + 1 }].slice(-KEPT_EVENTS));
      };
      source.onerror = () => {
        // Left open, the browser would reconnect beside the timer.
        source.close();
        setLive(false);
        timer = window.setTimeout(connect, RECONNECT_MS);
      };
    }
    connect();
    return () => {
      source.close();
      clearTimeout(timer);
    };
  }, [roomId]);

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
