/** A block whiteboard that several people edit at the same time. */
import { X } from "lucide-react";
import { useCallback, useEffect, useRef, useState } from "react";
import { Link, useParams } from "react-router";
import { useStore } from "zustand";
import type { WhiteboardRole } from "#common/people/whiteboards.ts";
import { pluralize } from "#common/text.ts";
import {
  AlertLine,
  Badge,
  CopyButton,
  errorText,
  IconButton,
  Notice,
  useLatest,
  useLoad,
} from "#ui/index.ts";
import { GonePage } from "../../components/GonePage.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { UnsentText } from "../../components/UnsentText.tsx";
import { failureCode } from "../../lib/api/errors.ts";
import { warnOfLocalLink } from "../../lib/thisComputer.ts";
import { usePageName } from "../../lib/usePageName.ts";
import { askOnBoard, createInviteLink, loadWhiteboard, renameWhiteboard } from "./whiteboards/api.ts";
import { BlockArea } from "./whiteboards/BlockArea.tsx";
import { EditableText } from "./whiteboards/blocks/EditableText.tsx";
import { ContextLayersPanel } from "./whiteboards/ContextLayersPanel.tsx";
import { DeletedBlocks } from "./whiteboards/DeletedBlocks.tsx";
import { EarlierVersions } from "./whiteboards/EarlierVersions.tsx";
import { createLiveBoard, type LiveBoard, refusedDraft } from "./whiteboards/live/liveBoard.ts";
import { ParticipantsPanel } from "./whiteboards/ParticipantsPanel.tsx";
import "./parts/parts.css";
import "./whiteboards/whiteboards.css";

/**
 * Stands in while the title is loading, and is also what gets stored when a title is left blank.
 */
const UNTITLED = "Untitled whiteboard";
/**
 * Looked up by the store's connection value, so a further state there needs an entry here to get a
 * badge.
 */
const CONNECTION_BADGES = {
  open: <Badge tone="good">live</Badge>,
  reconnecting: <Badge tone="warning">reconnecting…</Badge>,
  closed: <Badge>offline</Badge>,
};

function Presence({ board }: { board: LiveBoard }) {
  // Each selector takes out one plain value, so Presence is drawn again when the connection or the
  // number of cursors changes, not whenever a cursor moves.
  const connection = useStore(board.store, (state) => state.connection);
  const others = useStore(board.store, (state) => state.cursors.length);
  return (
    <>
      {/* That it is live is no news, as it would be in an element of role "status". */}
      <span aria-live="polite">{CONNECTION_BADGES[connection]}</span>
      {others > 0 && <span className="note">{pluralize(others, "other")}</span>}
    </>
  );
}

/**
 * Joins two sources: the loaded record gives title, role and status, while the live board's store
 * gives connection, refusals, save problems and removal. Blocks are loaded once with the record
 * and from then on belong to the live board.
 */
function OpenWhiteboard({ id }: { id: string }) {
  // Created in the state initializer, so one live board lasts as long as the component. It does
  // not follow a changed id; the key set in Whiteboard takes care of that.
  const [board] = useState(() => createLiveBoard(id));
  const { data, error, loading, reload, setData } = useLoad(async () => {
    const loaded = await loadWhiteboard(id).catch((failure) => {
      // The live board is told only when the board is not found; another failure, such as a cut
      // line, leaves it running. Either way the failure is thrown on, so that useLoad can report
      // it.
      if (failureCode(failure) === "NOT_FOUND") board.endTakingPart();
      throw failure;
    });
    // The blocks go in before the record is returned, so BlockArea is not told that the board is
    // loaded while it still lacks them.
    board.preload(loaded.blocks);
    return loaded;
  });
  usePageName(data?.title);
  // False while nothing is loaded, which is why the title also checks for data. An editor of an
  // active board gets false; a viewer, or the owner of an archived board, gets true.
  const isReadOnly = data !== undefined && (data.my_role === "viewer" || data.status !== "active");
  // Changes the role alone and keeps the rest of the record, so isReadOnly follows a new role
  // without another load.
  const setRole = useCallback(
    (my_role: WhiteboardRole) => setData((shown) => ({ ...shown, my_role })),
    [setData],
  );
  const refusal = useStore(board.store, (state) => state.refusal);
  const saveProblem = useStore(board.store, (state) => state.saveProblem);
  const isGone = useStore(board.store, (state) => state.isRemoved);
  const [isRaw, setRaw] = useState(false);
  const [inviteLink, setInviteLink] = useState("");
  const [renameError, setRenameError] = useState("");
  const beginRename = useLatest();
  // The tail of the rename queue. It is a ref because it must outlive a render without causing
  // one.
  const lastRename = useRef<Promise<unknown>>(Promise.resolve());
  // The role is put in front of the prompt: "Critic" and "Why?" are sent as "[Role: Critic] Why?".
  // The function is renewed when isRaw changes, so a question uses the current setting.
  const ask = useCallback(
    (role: string, prompt: string) => askOnBoard(id, `[Role: ${role}] ${prompt}`, isRaw),
    [id, isRaw],
  );

  // Connects on mount and disconnects on unmount. When isGone turns true, the cleanup of the
  // previous run disconnects and removes the listener, and the new run returns without connecting
  // again.
  useEffect(() => {
    if (isGone) return;
    // The browser asks before leaving only if preventDefault is called, which happens only while
    // some change is unconfirmed.
    const warnOfLoss = (event: Event) => board.hasUnconfirmed() && event.preventDefault();
    window.addEventListener("beforeunload", warnOfLoss);
    const disconnect = board.connect();
    return () => {
      window.removeEventListener("beforeunload", warnOfLoss);
      disconnect();
    };
  }, [board, isGone]);

  useEffect(() => {
    // The reason may be a right that has ended.
    if (refusal) void reload();
  }, [refusal, reload]);

  // Shows the new title before it is stored. After a failure it stays on screen, and the retry
  // button sends that shown title again.
  async function rename(text: string) {
    // A title of three spaces is trimmed to nothing and becomes "Untitled whiteboard".
    const title = text.trim() || UNTITLED;
    const isNewest = beginRename();
    setData((shown) => ({ ...shown, title }));
    setRenameError("");
    // One after another, so that the last title is the one that is stored.
    const renaming = lastRename.current.then(() => renameWhiteboard(id, title));
    // The queue keeps a copy of the promise that cannot reject. Otherwise one failed rename would
    // make each later then() skip its request.
    lastRename.current = renaming.catch(() => {});
    // A failure is shown only if isNewest() still holds, so an overtaken title leaves no message
    // beside the newer one.
    await renaming.catch((failure) => isNewest() && setRenameError(errorText(failure)));
  }

  // Has to stay below the hooks, because React needs the same hooks in the same order on each
  // render.
  if (isGone) return <GonePage what="Whiteboard" trail={<Link to="/app/whiteboards">Whiteboards</Link>} />;

  return (
    <div className="board">
      <header className="board__head">
        <h1 className="title" aria-label={data?.title ?? UNTITLED}>
          <EditableText
            label="Title"
            value={data?.title ?? UNTITLED}
            readOnly={!data || isReadOnly}
            waitsForBlur
            onCommit={({ text }) => rename(text)}
          />
        </h1>
        <Presence board={board} />
        {data && data.status !== "active" && <Badge>Archived</Badge>}
        {isReadOnly && <span className="note">You can view this whiteboard, but not change it.</span>}
        {data?.my_role === "owner" && !isReadOnly && <EarlierVersions boardId={id} />}
      </header>
      <div className="board__notices">
        <QueryError error={error} what="the whiteboard" onRetry={reload} />
        {saveProblem && <AlertLine>{saveProblem}</AlertLine>}
        {!isReadOnly && <DeletedBlocks board={board} />}
        {refusal && <AlertLine onDismiss={board.clearRefusal}>{refusal}</AlertLine>}
        <UnsentText draft={refusedDraft(id)} reason="This was not saved on the whiteboard." />
        {renameError && <AlertLine onRetry={() => rename(data?.title ?? "")}>{renameError}</AlertLine>}
        {inviteLink && (
          <Notice
            role="status"
            action={
              <>
                <CopyButton text={inviteLink} />
                <IconButton label="Hide the invite link" icon={X} onClick={() => setInviteLink("")} />
              </>
            }
          >
            Invite link (24h, single-use): <code className="people-text">{inviteLink}</code>
            <p className="note">
              It is for somebody who has an account here. Whoever has none needs an invitation by mail: choose
              Invite beside this whiteboard in <Link to="/app/whiteboards">your list</Link>.{" "}
              {warnOfLocalLink(inviteLink)}
            </p>
          </Notice>
        )}
      </div>
      <div className="board__main">
        <ContextLayersPanel isRaw={isRaw} onRawChange={setRaw} />
        <BlockArea
          board={board}
          isReadOnly={isReadOnly}
          ask={ask}
          isLoading={loading && !data}
          isLoaded={data !== undefined}
        />
      </div>
      <ParticipantsPanel
        boardId={id}
        loadedRole={data?.my_role ?? "viewer"}
        onRole={setRole}
        onGone={reload}
        onInvite={() => createInviteLink(id).then(setInviteLink)}
      />
    </div>
  );
}

export default function Whiteboard() {
  const { id = "" } = useParams();
  // The key makes React build a new component for another id. Without it the live board, rename
  // queue and invite link of the previous board would be carried over.
  return <OpenWhiteboard key={id} id={id} />;
}
