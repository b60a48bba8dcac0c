/** Keeps the chosen whiteboard open and its title at hand. Nothing of one board is ever shown under another. */
import { useEffect, useState } from "react";
import { errorText } from "#ui/index.ts";
import { collaborationBridge } from "../../../lib/bridge/index.ts";
import { type BoardSession, type BoardView, openBoard } from "./boardSession.ts";

interface Shown extends BoardView {
  session?: BoardSession;
  /** Empty until the service has told it or the user has typed one. */
  title: string;
}

const CLOSED: Shown = { connection: "offline", presence: new Map(), error: "", title: "" };
const OPENING: Shown = { ...CLOSED, connection: "connecting" };

interface WhiteboardInput {
  boardId: string;
  /** Tells one opening of a board from the next. */
  opening: number;
  /** The name that the list of boards has for it. */
  listedTitle: string | undefined;
  onRenamed(): void;
  /** Hears what the service has not taken, and nothing (`""`) once it has. */
  onUnsaved(boardId: string, words: string): void;
}

export function useWhiteboard({ boardId, opening, listedTitle, onRenamed, onUnsaved }: WhiteboardInput) {
  const id = `${boardId} ${opening}`;
  const [state, setState] = useState({ id: "", shown: CLOSED });

  const change = (changes: Partial<Shown>) =>
    setState((before) => ({ id, shown: { ...(before.id === id ? before.shown : OPENING), ...changes } }));

  // biome-ignore lint/correctness/useExhaustiveDependencies: `id` is made of the board and its opening
  useEffect(() => {
    if (!boardId) return;
    let active = true;
    const session = openBoard({
      boardId,
      onChange: (changes) => active && change(changes),
      onUnsaved: (words) => onUnsaved(boardId, words),
    });
    change({ session });
    collaborationBridge.getWhiteboard(boardId).then(
      ({ whiteboard }) => active && change({ title: whiteboard.title }),
      () => {},
    );
    return () => {
      active = false;
      session.close();
    };
  }, [id]);

  // The board may also be renamed in the list.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new name is news
  useEffect(() => {
    if (listedTitle) change({ title: listedTitle });
  }, [listedTitle]);

  const rename = (title: string) => {
    change({ title });
    collaborationBridge
      .updateWhiteboard(boardId, { title })
      .then(onRenamed, (failure) => change({ error: errorText(failure) }));
  };

  return {
    ...(state.id === id ? state.shown : boardId ? OPENING : CLOSED),
    rename,
    dismissError: () => change({ error: "" }),
  };
}
