/** The entries of the chosen room: followed live, and read again every 15 seconds in case nothing is heard. */
import { type Dispatch, type SetStateAction, useCallback, useEffect, useState } from "react";
import { errorText } from "#ui/index.ts";
import { collaborationBridge, type Result } from "../../../lib/bridge/index.ts";

/**
 * Holds the entries of one room, which come from a timed reading, from live events and from the
 * caller through `show`. Each source replaces the whole list and names its room, so after a switch
 * the old entries are not returned for the new room. Changing the room tears down the timer,
 * listeners and subscription before new ones start.
 */
export type DesktopRoomEntry = Result<"collaboration.listRoomEntries">["entries"][number];

const POLL_MS = 15_000;
/**
 * Its identity marks a room that is not read yet: an empty list from the bridge is another array,
 * so `isRead` becomes true for it.
 */
const NONE: readonly DesktopRoomEntry[] = [];

export function useRoom(roomId: string, onError: Dispatch<SetStateAction<string>>) {
  const [held, setHeld] = useState({ roomId, entries: NONE });

  const show = useCallback(
    (of: string, entries: readonly DesktopRoomEntry[]) => setHeld({ roomId: of, entries }),
    [],
  );

  useEffect(() => {
    let active = true;
    let told = "";
    const fail = (failure: unknown) => {
      if (!active) return;
      told = errorText(failure);
      onError(told);
    };
    const refresh = () =>
      collaborationBridge.listRoomEntries(roomId).then(({ entries }) => {
        if (!active) return;
        show(roomId, entries);
        // What was said about reading the room is no longer true; what an action said is.
        onError((now) => (now === told ? "" : now));
      }, fail);

    void refresh();
    const poll = window.setInterval(refresh, POLL_MS);
    // The listeners stand before the subscription is requested, so that no early event is missed.
    const stopListening = [
      collaborationBridge.onRoomEntriesUpdated((event) => {
        if (event.roomId === roomId) show(roomId, event.entries);
      }),
      collaborationBridge.onRoomEntriesError((event) => {
        if (event.roomId === roomId) onError(event.message || "Live room updates are unavailable.");
      }),
    ];
    collaborationBridge.subscribeRoomEntries(roomId).catch(fail);
    return () => {
      active = false;
      window.clearInterval(poll);
      for (const stop of stopListening) stop();
      collaborationBridge.unsubscribeRoomEntries(roomId).catch(() => {});
    };
  }, [roomId, onError, show]);

  const entries = held.roomId === roomId ? held.entries : NONE;
  return { entries, isRead: entries !== NONE, show };
}
