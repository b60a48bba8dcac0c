/** The canvas of a planning or brainstorm room. It brings the canvas kit along, so it is loaded when first shown. */
import "./assetPath.ts";
import { CaptureUpdateAction, Excalidraw, MainMenu } from "@excalidraw/excalidraw";
import type { ExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import "@excalidraw/excalidraw/index.css";
import type { AppState, BinaryFiles, ExcalidrawImperativeAPI } from "@excalidraw/excalidraw/types";
import { useCallback, useEffect, useRef, useState } from "react";
import type { RoomEntry } from "#common/api/people/rooms.ts";
import { errorText } from "#ui/index.ts";
import { isWritingDrafts, keepDraft, readDraft } from "../../../../lib/drafts/draftStore.ts";
import { notifyToast } from "../../../../lib/toastBus.ts";
import { useWindowEvent } from "../../../../lib/useWindowEvent.ts";
import { ActionButton } from "../../parts/ActionButton.tsx";
import { type CanvasPositions, extractDecisions, savePositions, synthesizeBoard } from "../api.ts";
import {
  addMissingNotes,
  dropDeletedNotes,
  followMovedNotes,
  listChangedTexts,
  listMovedNotes,
  listOwnPictures,
  listOwnShapes,
  type NoteTexts,
} from "./notes.ts";

/**
 * Keeps a room's entries and an Excalidraw scene in step, both ways. Entries enter through one
 * effect, which drops, shifts and adds notes once the canvas API is there and its first load is
 * over. Changes leave through watch, which puts the current shapes and pictures in refs and
 * restarts a timer, and through save, which stores drawings, pictures and changed note texts as
 * drafts and sends the moved notes. Refs carry this state, so that strokes don't render the panel
 * again and save reads current values whenever it runs.
 */
const SAVE_DELAY_MS = 800;
/** The canvas opens at the last few notes, each of which has a text beside its box. */
const NEWEST_SHAPES = 8;

const DARK_CANVAS = { appState: { viewBackgroundColor: "#16161a", currentItemStrokeColor: "#e9ecef" } };

export interface WhiteboardPanelProps {
  roomId: string;
  entries: readonly RoomEntry[];
  mayWrite: boolean;
  /**
   * Takes several entries at once, since extracting can bring more than one, or none.
   */
  onEntries(...entries: RoomEntry[]): void;
  onMoved(positions: CanvasPositions): void;
}

export default function WhiteboardPanel(props: WhiteboardPanelProps) {
  const { roomId, entries, mayWrite, onEntries } = props;
  const [canvas, setCanvas] = useState<ExcalidrawImperativeAPI>();
  // Turns true at the first change reported after loading. Notes added earlier could be lost when
  // the initial data arrives.
  const [isReady, setReady] = useState(false);
  const [isDark] = useState(() => getComputedStyle(document.documentElement).colorScheme === "dark");
  const draftName = `room-canvas:${roomId}`;
  const [ownShapes] = useState(() => (readDraft(draftName) as ExcalidrawElement[] | undefined) ?? []);
  /** Apart from the shapes, which are written with each stroke: pictures can be megabytes. */
  const picturesName = `${draftName}:pictures`;
  const [ownPictures] = useState(() => (readDraft(picturesName) as BinaryFiles | undefined) ?? {});
  // Own shapes leave the notes out, and notes are rebuilt from the entries at each opening, so a
  // text changed on the canvas needs a draft of its own.
  const textsName = `room-note-texts:${roomId}`;
  // Lets save read the current props without depending on them. Otherwise save would change with
  // each new list of entries, and the cleanup below would run it each time.
  const latest = useRef(props);
  latest.current = props;
  const shapes = useRef<readonly ExcalidrawElement[]>([]);
  const pictures = useRef<BinaryFiles>(ownPictures);
  // Undefined means that nothing waits to be saved.
  const saveTimer = useRef<number>(undefined);

  /** Where each note stood when the shapes last followed the entries. */
  const places = useRef(new Map<string, RoomEntry["metadata"]["canvas"]>());

  useEffect(() => {
    // An empty list of entries still has to pass when notes stood here before, or the last deleted
    // note would remain.
    if (!canvas || !isReady || (entries.length === 0 && places.current.size === 0)) return;
    const before = canvas.getSceneElements();
    const texts = (readDraft(textsName) ?? {}) as NoteTexts;
    const left = dropDeletedNotes(before, entries, places.current);
    // A note that stood at x 100 and whose entry now says 140 shifts by 40, together with its
    // text. If the user has dragged it to 120 meanwhile, it no longer matches its old place and
    // stays there.
    const elements = addMissingNotes(followMovedNotes(left, entries, places.current), entries, texts);
    // Must come after the helpers have used the old places, but before the return below. If the
    // user drags a note from 100 to 130 and the entry then says 130, no shape changes, yet 130
    // must be remembered, or a later move by somebody else would be taken for the user's own.
    places.current = new Map(entries.map(({ id, metadata }) => [id, metadata.canvas]));
    // Each helper returns the array it was given when it has nothing to change, so comparing
    // identity is enough.
    if (elements === before) return;
    // Keeps the update out of the undo history, so that undo doesn't take back what came from the
    // room.
    canvas.updateScene({ elements, captureUpdate: CaptureUpdateAction.NEVER });
    // As many shapes as the draft brought means that no notes stood here yet. Later updates, which
    // find notes as well, leave the user's view where it is.
    if (before.length === ownShapes.length)
      canvas.scrollToContent(elements.slice(-NEWEST_SHAPES), { fitToContent: false });
  }, [canvas, isReady, entries, ownShapes, textsName]);

  /** Sends only the notes that were moved here, so that other people's moves stay. Own drawings are a draft. */
  const save = useCallback(() => {
    // The timer, the cleanup and both window events call this. Only a pending timer marks unsaved
    // changes, so a second call in a row does nothing.
    if (saveTimer.current === undefined) return;
    clearTimeout(saveTimer.current);
    saveTimer.current = undefined;
    const own = listOwnShapes(shapes.current);
    keepDraft(draftName, own.length > 0 ? own : undefined);
    // Also supplies a picture that the canvas doesn't hold at the moment.
    const kept = readDraft(picturesName) as BinaryFiles | undefined;
    keepDraft(picturesName, listOwnPictures(own, pictures.current, kept));
    const { roomId, entries, onMoved } = latest.current;
    const texts = (readDraft(textsName) ?? {}) as NoteTexts;
    // Typing a note's original text again removes it from this draft.
    keepDraft(textsName, listChangedTexts(shapes.current, entries, texts));
    const moved = listMovedNotes(shapes.current, entries);
    if (moved.length === 0) return;
    // The parent learns the new places before the request is done. A failure shows a toast and
    // moves nothing back here.
    onMoved(moved);
    savePositions(roomId, moved).catch((failure) => notifyToast(errorText(failure)));
  }, [draftName, picturesName, textsName]);
  // The cleanup is save itself: closing the panel within the delay would otherwise lose the last
  // strokes.
  useEffect(() => save, [save]);
  // A draft is written a moment later: whoever leaves before that is asked, except on a phone.
  useWindowEvent("beforeunload", (event) => {
    save();
    if (isWritingDrafts()) event.preventDefault();
  });
  // Phones often leave a page without a beforeunload event.
  useWindowEvent("pagehide", save);

  const watch = useCallback(
    (elements: readonly ExcalidrawElement[], { isLoading }: AppState, files: BinaryFiles) => {
      // The shapes may still be incomplete while loading, and saving them would overwrite the kept
      // drawings.
      if (isLoading) return;
      setReady(true);
      shapes.current = elements;
      pictures.current = files;
      // Each change starts the delay anew: changes at 0, 300 and 600 ms lead to one save at 1400
      // ms.
      clearTimeout(saveTimer.current);
      saveTimer.current = window.setTimeout(save, SAVE_DELAY_MS);
    },
    [save],
  );

  async function extract() {
    const found = await extractDecisions(roomId);
    if (found.length === 0) notifyToast("These notes contain no new decision.", "info");
    onEntries(...found);
  }

  return (
    <aside className="room-panel room-panel--canvas" aria-label="Whiteboard" aria-busy={!isReady}>
      <div className="row">
        {mayWrite ? (
          <>
            <p className="note">Whiteboard — drag notes, synthesize when ready</p>
            <ActionButton busyLabel="Synthesizing…" action={() => synthesizeBoard(roomId).then(onEntries)}>
              Synthesize board
            </ActionButton>
            <ActionButton busyLabel="Extracting…" action={extract}>
              Extract decisions
            </ActionButton>
            <p className="note">
              What you draw or write here yourself stays in this browser until you sign out. Safari drops it
              after a week without a visit, unless Corvane is on the home screen.
            </p>
          </>
        ) : (
          <p className="note">You can view this whiteboard, but not change it.</p>
        )}
      </div>
      <div className="room-panel__canvas">
        <Excalidraw
          excalidrawAPI={setCanvas}
          onChange={watch}
          theme={isDark ? "dark" : "light"}
          initialData={{ elements: ownShapes, files: ownPictures, ...(isDark && DARK_CANVAS) }}
          viewModeEnabled={!mayWrite}
          aiEnabled={false}
          validateEmbeddable={false}
        >
          <MainMenu>
            <MainMenu.DefaultItems.SaveAsImage />
            <MainMenu.DefaultItems.SearchMenu />
          </MainMenu>
        </Excalidraw>
      </div>
    </aside>
  );
}
