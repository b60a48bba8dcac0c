/** What this computer shares with other people's devices, or keeps in step with the user's own. */

import { Share2 } from "lucide-react";
import { useEffect, useState } from "react";
import { pluralize } from "#common/text.ts";
import { AlertLine, Button, PaneEmptyState, SvgIcon, useLoad } from "#ui/index.ts";
import { type Result, sharesBridge } from "../../lib/bridge/index.ts";
import { DesktopPlaneBadge } from "../../planes/DesktopPlaneBadge.tsx";
import { SHARE_FACTS } from "../../planes/planes.ts";
import { ReadyBadge } from "./IndexedPaths.tsx";
import { NewShareForm } from "./NewShareForm.tsx";
import { ShareDetail } from "./ShareDetail.tsx";
import { TransfersDrawer } from "./TransfersDrawer.tsx";
import type { Transfers } from "./useTransfers.ts";

/**
 * Lists the shares, opens the picked one beside the list, and holds the form for a new share and
 * the drawer of transfers. The shares are loaded here, and read again with each new index, on a
 * timer, and whenever the form or the detail reports a change. The transfers belong to the caller
 * and are only reloaded and passed on. A picked row hands up its id, and the detail is given that
 * id rather than the row's share.
 */
type Share = Result<"files.listShares">["shares"][number];

const SHARES_EMPTY_STATE = {
  text: "Create your first share: pick a folder, and the files travel encrypted straight between your own devices while Corvane never holds a copy.",
  actionLabel: "Create a share",
};

const POLL_MS = 10_000;

interface SharesWorkspaceInput {
  /** What the local index holds. With each new reading, the shares may have become ready for questions. */
  index: unknown;
  onIndexChanged(): void;
  transfers: Transfers;
}

export function SharesWorkspace({ index, onIndexChanged, transfers }: SharesWorkspaceInput) {
  // The index is typed unknown because nothing here looks into it: it is the revision that makes
  // the load run again, and it goes on to the detail.
  const { data: shares, error, reload: reloadShares } = useLoad(sharesBridge.listShares, { revision: index });
  // Holding the id and not the share keeps the selection when a reload replaces the whole list.
  const [selected, setSelected] = useState<string>();
  const [creating, setCreating] = useState(false);

  // The user's other devices share too.
  useEffect(() => {
    // The timer starts over whenever `reloadShares` is another function, so it must stay the same
    // between renders, or ten seconds would never pass in a page that renders often.
    const poll = window.setInterval(reloadShares, POLL_MS);
    return () => window.clearInterval(poll);
  }, [reloadShares]);

  // The poll above reads only the shares; a change made by the user reads the transfers again too.
  // Neither waits for the other.
  const reload = () => {
    void reloadShares();
    void transfers.reload();
  };
  // The selection goes first, so the detail is gone before the new list arrives.
  const close = () => {
    setSelected(undefined);
    reload();
  };

  // The empty state needs a list that has arrived with nothing in it: while `shares` is undefined,
  // after an error or beside the open form it stays away. The key on the detail gives each share a
  // new one, so no state of the last share is carried over.
  return (
    <section className="shares" aria-label="Shares">
      <header>
        <h2 className="named">Files you share</h2>
        <Button small onClick={() => setCreating(true)}>
          New share
        </Button>
      </header>
      {error && <AlertLine onRetry={reload}>{error.message}</AlertLine>}
      {creating && (
        <NewShareForm
          onCreated={() => {
            setCreating(false);
            reload();
          }}
          onCancel={() => setCreating(false)}
        />
      )}
      {shares?.length === 0 && !error && !creating && (
        <PaneEmptyState
          {...SHARES_EMPTY_STATE}
          icon={<SvgIcon of={Share2} />}
          onAction={() => setCreating(true)}
        />
      )}
      <div className="shares__browser">
        <ul className="ruled-list">
          {shares?.map((share) => (
            <ShareRow
              key={share.shareId}
              share={share}
              selected={share.shareId === selected}
              onPick={() => setSelected(share.shareId)}
            />
          ))}
        </ul>
        {selected && (
          <ShareDetail
            key={selected}
            shareId={selected}
            index={index}
            onIndexChanged={onIndexChanged}
            onChanged={reload}
            onClosed={close}
          />
        )}
      </div>
      <TransfersDrawer transfers={transfers.list} />
    </section>
  );
}

const FOLDER_SYNC_TEXTS: Record<string, string> = {
  synced: "Synced with your other devices",
  syncing: "Synchronizing with your other devices",
  incomplete: "Only partly copied to your other devices",
};

/** A device that was sold or stolen is never connected again, and what changes in its folders stays here. */
const COPY_TEXTS: Record<string, string> = {
  incomplete: ", only partly copied",
  offline: ", which is not connected",
};

/**
 * The first case that fits wins, so a pending question about deletions hides all else. With `from`
 * "desk" and "incomplete" it reads "From desk, only partly copied"; a state that COPY_TEXTS lacks,
 * such as "synced", adds nothing.
 */
function audience({ folderSync, memberCount, from, syncState, missing }: Share): string {
  if (missing) return `Asks before it deletes ${pluralize(missing.count, "file")}`;
  if (from) return `From ${from}${COPY_TEXTS[syncState ?? ""] ?? ""}`;
  // A synced folder without members falls through to the count, "0 people", since there is no
  // device to wait for.
  if (folderSync && memberCount > 0)
    return FOLDER_SYNC_TEXTS[syncState ?? ""] ?? "Waiting for your other devices";
  return pluralize(memberCount, "person", "people");
}

/**
 * The badges stand beside the button, not in it, so the button is named by the share and its
 * audience alone.
 */
function ShareRow({ share, selected, onPick }: { share: Share; selected: boolean; onPick(): void }) {
  return (
    <li className="share-row">
      <button type="button" aria-pressed={selected} onClick={onPick}>
        <strong>{share.name}</strong>
        <small>{audience(share)}</small>
      </button>
      {share.askable && <ReadyBadge />}
      <DesktopPlaneBadge plane={share.planeBadge} of={share.name} facts={SHARE_FACTS} />
    </li>
  );
}
