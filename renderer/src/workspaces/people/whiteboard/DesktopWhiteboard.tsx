/** The live whiteboard: notes and tasks that several people write at the same time. */
import { type PointerEvent, useEffect, useRef, useState } from "react";
import { pluralize } from "#common/text.ts";
import {
  AlertLine,
  Button,
  DeletedBlocksNotice,
  PaneEmptyState,
  Select,
  StatusDot,
  UnsentNotice,
} from "#ui/index.ts";
import { collaborationBridge, type Result } from "../../../lib/bridge/index.ts";
import { useKept } from "../../../lib/useKept.ts";
import { offsetIn } from "../offsetIn.ts";
import type { Space } from "../usePeople.ts";
import { BoardTitle, UNTITLED } from "./BoardTitle.tsx";
import { BLOCKS_MAX, type DesktopWhiteboardBlock, newWhiteboardBlock, spreadPiles } from "./blocks.ts";
import { useWhiteboard } from "./useWhiteboard.ts";
import { WhiteboardBlock } from "./WhiteboardBlock.tsx";
import "./whiteboard.css";

/**
 * Shows one live whiteboard and decides which one is open. The choice is settled while rendering,
 * from the listed boards, a newly made board and the team pressed last; it then goes to
 * `useWhiteboard`, whose session supplies the blocks and takes every write and removal. Words that
 * have not arrived come back through a callback and are kept by board and window, from which the
 * notices about lost text are built. Pointer movements bypass the session and go straight to the
 * bridge.
 */
type Whiteboard = Result<"collaboration.listWhiteboards">["whiteboards"][number];

const POINTER_PAUSE_MS = 50;
const CONNECTION_TONES = {
  live: "ok",
  connecting: "warning",
  reconnecting: "warning",
  sending: "warning",
  offline: "danger",
} as const;

type Words = Readonly<Record<string, string>>;
const NO_WORDS: Words = {};
/** Only the window that wrote a change can send it later. */
const THIS_WINDOW = crypto.randomUUID();

interface DesktopWhiteboardInput {
  whiteboards: readonly Whiteboard[];
  complete: boolean;
  /** The one that the user has just made: what they write next is for it, and for nobody who reads another. */
  newBoard?: string;
  spaces?: readonly Space[] | undefined;
  /** The team that was pressed or made last. */
  picked?: { readonly id: string } | undefined;
  onRenamed(): void;
}

export function DesktopWhiteboard({
  whiteboards,
  complete,
  newBoard = "",
  spaces,
  picked,
  onRenamed,
}: DesktopWhiteboardInput) {
  const [opened, setOpened] = useState("");
  // `opening` grows with each choice, so choosing the same board again still hands `useWhiteboard`
  // a new value.
  const [chosen, setChosen] = useState({ id: "", opening: 0 });
  const [followed, setFollowed] = useState(picked);
  const offered = whiteboards.filter(({ status }) => status !== "archived");
  // Others read each key press, so no other team's board is opened for whoever has pressed a team.
  const home = spaces?.find(({ id }) => id === picked?.id);
  // Without a pressed team whose space is listed, every board that is not archived may be opened
  // by itself.
  const near = home ? offered.filter(({ spaceId }) => spaceId === home.id) : offered;
  const listed = whiteboards.find(({ id }) => id === chosen.id);
  const readers = spaces?.find(({ id }) => id === listed?.spaceId)?.name;
  const choose = (id: string) => setChosen({ id, opening: chosen.opening + 1 });
  // A board that is only missing from a list that failed to load stays open.
  const isGone = chosen.id !== "" && complete && !listed;
  // At most one branch chooses in a render, and their order is their rank: a new board, then a
  // pressed team, then a replacement for a board that is gone or archived, then a first board.
  // `opened` makes the new board count once; without it the user could not leave that board. It
  // waits until the board is listed.
  if (newBoard !== opened && offered.some(({ id }) => id === newBoard)) {
    setOpened(newBoard);
    choose(newBoard);
  } else if (home && picked !== followed) {
    setFollowed(picked);
    // A board of the pressed team stays open. Otherwise the team's first board is taken, or none
    // if it has no board, so the previous team's board does not stay open under the new choice.
    if (listed?.spaceId !== home.id) choose(near[0]?.id ?? "");
  } else if (isGone || listed?.status === "archived") choose(near[0]?.id ?? "");
  else if (!chosen.id && near[0]) choose(near[0].id);

  /** By board and window, what was typed there and has not arrived. */
  const [unsaved, setUnsaved] = useKept("unsaved on whiteboards", NO_WORDS);
  // The key is the board's id, a space and the window's id. Empty words remove the entry, which is
  // also how a notice is discarded.
  const keepUnsaved = (key: string, words: string) =>
    setUnsaved(({ [key]: _, ...others }) => (words ? { ...others, [key]: words } : others));
  // Waits for complete lists, since a board missing from a partial one would look lost. Take the
  // key "b1 w1": if b1 is offered and w1 is this window, nothing is shown; if w1 is another
  // window, the text may be unsaved; if b1 is not offered, it counts as not saved, whichever
  // window wrote it.
  const lost = Object.entries(complete ? unsaved : NO_WORDS).flatMap(([key, words]) => {
    const [id, window] = key.split(" ");
    const isOpen = offered.some((one) => one.id === id);
    if (isOpen && window === THIS_WINDOW) return [];
    const reason = isOpen
      ? "This may not be saved: Corvane was closed before the whiteboard had confirmed it."
      : "Not saved: you are signed out, the whiteboard is archived, or you no longer take part in it.";
    return [{ key, words, reason }];
  });

  const board = useWhiteboard({
    boardId: chosen.id,
    opening: chosen.opening,
    listedTitle: listed?.title,
    onRenamed,
    // The callback names the board itself, so words reported late are still filed under the board
    // they belong to and not under the one open now.
    onUnsaved: (id, words) => keepUnsaved(`${id} ${THIS_WINDOW}`, words),
  });
  const { session, connection, error } = board;
  const blocks = session?.blocks() ?? [];
  // Runs parallel to `blocks`: the place at an index belongs to the block at that index, so
  // neither list may be sorted or filtered alone.
  const places = spreadPiles(blocks);
  const title = board.title || listed?.title || UNTITLED;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a list that was read anew shows that the service answers
  useEffect(() => session?.resume(), [whiteboards]);

  const [added, setAdded] = useState("");
  const add = (type: DesktopWhiteboardBlock["type"]) => {
    const block = newWhiteboardBlock(type, blocks);
    // Remembered so that this block alone is drawn as fresh, which selects its title for typing.
    setAdded(block.id);
    session?.write(block);
  };

  // Minus infinity lets the first movement through whatever its time stamp.
  const lastSent = useRef(Number.NEGATIVE_INFINITY);
  const movePointer = (event: PointerEvent<HTMLElement>) => {
    // After a position sent at 1000 ms, one at 1030 is dropped and one at 1050 goes out, so at
    // most about 20 a second are sent.
    if (connection !== "live" || event.timeStamp - lastSent.current < POINTER_PAUSE_MS) return;
    const at = offsetIn(event.currentTarget, event);
    if (!at) return;
    // Set only once a place was found, so a movement without one does not use up the pause.
    lastSent.current = event.timeStamp;
    // A failed position is dropped silently, since the next movement replaces it.
    collaborationBridge.sendWhiteboardPresence(chosen.id, at.x, at.y).catch(() => {});
  };

  return (
    <section className="desktop-whiteboard" aria-label="Live whiteboard">
      <header>
        <div>
          <h2>
            {chosen.id ? (
              <BoardTitle title={title} onRename={board.rename} />
            ) : (
              <span className="title">{UNTITLED}</span>
            )}
          </h2>
          <p className="note">
            Everyone in {readers ? `“${readers}”` : "this space"} sees changes as they happen, in Corvane
            Desktop. The web app does not show this whiteboard.
          </p>
        </div>
        <Select
          aria-label="Whiteboard"
          value={chosen.id}
          onPick={choose}
          options={[
            ["", "Choose a whiteboard"],
            ...offered.map((one) => [one.id, one.id === chosen.id ? title : one.title] as const),
          ]}
        />
        {chosen.id && (
          <span
            className={`desktop-whiteboard__state desktop-whiteboard__state--${connection}`}
            role="status"
          >
            <StatusDot tone={CONNECTION_TONES[connection]} /> {connection}
          </span>
        )}
      </header>
      {error && <AlertLine onDismiss={board.dismissError}>{error}</AlertLine>}
      {lost.map(({ key, words, reason }) => (
        <UnsentNotice key={key} reason={reason} text={words} onDiscard={() => keepUnsaved(key, "")} />
      ))}
      {session && (
        <DeletedBlocksNotice
          count={session.countDeleted()}
          onRestore={session.restoreDeleted}
          onHide={session.forgetDeleted}
        />
      )}
      {chosen.id ? (
        <>
          <div className="desk-tools">
            <p className="note">{pluralize(blocks.length, "block")} · changes sync automatically</p>
            {(["note", "task"] as const).map((type) => (
              <Button key={type} small disabled={blocks.length >= BLOCKS_MAX} onClick={() => add(type)}>
                Add {type}
              </Button>
            ))}
          </div>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll it */}
          <section className="desk board-frame" aria-label="Whiteboard canvas" tabIndex={0}>
            <div className="board-canvas" onPointerMove={movePointer}>
              {connection === "live" && blocks.length === 0 && (
                <p className="canvas-hint">Notes and tasks lie here. Add the first one above.</p>
              )}
              {[...board.presence].map(([userId, { x, y }]) => (
                <span
                  key={userId}
                  className="board-pointer"
                  title={`Participant ${userId.slice(0, 8)}`}
                  style={{ left: x, top: y }}
                />
              ))}
              {session &&
                blocks.map((block, at) => (
                  <WhiteboardBlock
                    key={block.id}
                    block={block}
                    {...places[at]}
                    fresh={block.id === added}
                    onWrite={session.write}
                    onRemove={session.remove}
                  />
                ))}
            </div>
          </section>
        </>
      ) : (
        <PaneEmptyState text="Create or select a whiteboard above to start." />
      )}
    </section>
  );
}
