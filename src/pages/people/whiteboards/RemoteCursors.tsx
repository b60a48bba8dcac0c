/** The other people's pointers. A move sets one transform and draws nothing else. */
import { type CSSProperties, useEffect, useRef } from "react";
import { useStore } from "zustand";
import type { Cursor } from "#common/people/whiteboards.ts";
import type { LiveBoard } from "./live/liveBoard.ts";

const CURSOR_COLORS = ["#6366f1", "#ec4899", "#f59e0b", "#10b981", "#3b82f6"];
/**
 * Moves the drawing four pixels left and up from the reported point: x 100 and y 50 give
 * translate(96px, 46px).
 */
const transformOf = ({ x, y }: Cursor) => `translate(${x - 4}px, ${y - 4}px)`;

export function RemoteCursors({ board }: { board: LiveBoard }) {
  const cursors = useStore(board.store, (state) => state.cursors);
  // The drawn elements by user id, kept in a ref so that filling it causes no render.
  const elements = useRef(new Map<string, HTMLElement>());
  // A move writes straight to the element's style, and one for a person who is not drawn is
  // skipped. The effect returns what `onCursorMove` gives back, which React calls as the cleanup
  // when the board changes.
  useEffect(
    () =>
      board.onCursorMove((cursor) =>
        elements.current.get(cursor.user_id)?.style.setProperty("transform", transformOf(cursor)),
      ),
    [board],
  );
  return (
    <div className="board-cursors" aria-hidden="true">
      {cursors.map((cursor, at) => (
        <div
          key={cursor.user_id}
          ref={(element) => {
            // React calls this with null when the element goes, so the map holds no cursor that
            // has left.
            if (element) elements.current.set(cursor.user_id, element);
            else elements.current.delete(cursor.user_id);
          }}
          className="board-cursor"
          style={
            {
              "--color": cursor.color ?? CURSOR_COLORS[at % CURSOR_COLORS.length],
              transform: transformOf(cursor),
            } as CSSProperties
          }
        >
          <svg width="16" height="20" viewBox="0 0 16 20" aria-hidden="true">
            <path d="M1 1v15l4.5-4 3 7 2.5-1-3-7h6z" />
          </svg>
          <span>{cursor.name ?? "Guest"}</span>
        </div>
      ))}
    </div>
  );
}
