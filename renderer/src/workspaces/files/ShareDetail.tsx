/** One share: whether it is in step, who has access until when, its files, and what happened lately. */

import { Folder } from "lucide-react";
import { useEffect, useState } from "react";
import { pluralize } from "#common/text.ts";
import { AlertLine, announce, Button, errorText, Notice, SvgIcon, SwitchRow, useLoad } from "#ui/index.ts";
import { sharesBridge } from "../../lib/bridge/index.ts";
import { formatDateTime, formatSize } from "../../lib/format.ts";
import { confirmed } from "../../lib/questions.ts";
import { DesktopPlaneBadge } from "../../planes/DesktopPlaneBadge.tsx";
import { SHARE_FACTS } from "../../planes/planes.ts";
import {
  copyText,
  leftOutText,
  type Member,
  memberAccessText,
  OWN_DEVICES,
  type ShareDetails,
  syncText,
} from "./shareTexts.ts";

/**
 * Loads the full details of one share and, between loads, asks at this interval for its sync state
 * alone. Answers about missing files, the Memory switch and the member rows all go through
 * `change`, which does the work, reloads the share and then tells the parent. Ending the share
 * takes its own way, because the view closes afterwards instead of reloading. `MissingFiles` and
 * `MemberRow` keep no state and hand each choice back up.
 */
const POLL_MS = 10_000;

interface ShareDetailInput {
  shareId: string;
  /**
   * Not looked into here, just handed to the load as its revision, so the type does not matter.
   */
  index: unknown;
  onIndexChanged(): void;
  onChanged(): void;
  onClosed(): void;
}

export function ShareDetail({ shareId, index, onIndexChanged, onChanged, onClosed }: ShareDetailInput) {
  // Kept apart from the loaded details so that the poll can renew it without fetching files,
  // members and activity again.
  const [syncState, setSyncState] = useState<ShareDetails["syncState"]>();
  const [error, setError] = useState("");
  const {
    data: share,
    error: loadError,
    reload,
  } = useLoad(
    async () => {
      const details = await sharesBridge.getShare(shareId);
      // Sets the state along with the details, so the sync text need not wait for the first poll.
      setSyncState(details.syncState);
      return details;
    },
    { key: shareId, revision: index },
  );

  useEffect(() => {
    // A failed request is dropped on purpose: the last known state stays on the screen and the
    // next round asks again.
    const ask = () =>
      sharesBridge.getShareStatus(shareId).then(
        (status) => setSyncState(status.syncState),
        () => {},
      );
    // The first round comes ten seconds after mounting, as an interval does not fire at once. The
    // cleanup ends it when the view closes or another share is shown; otherwise the old share
    // would go on being asked about.
    const poll = window.setInterval(ask, POLL_MS);
    return () => window.clearInterval(poll);
  }, [shareId]);

  // The error of an action goes before that of the load. With no share loaded it takes the place
  // of the loading text; later it appears among the details.
  const shownError = error || loadError?.message;
  // This return has to stay below the hooks, which React needs to run in the same order on each
  // render.
  if (!share)
    return (
      <aside className="share-detail" aria-label="Share">
        {shownError ? <AlertLine>{shownError}</AlertLine> : <p role="status">Loading the share…</p>}
      </aside>
    );

  // Failures of `work` are caught and shown here, so callers can drop the promise with `void`.
  // After such a failure the share is not reloaded and the parent is not told.
  const change = async (work: () => Promise<unknown>) => {
    setError("");
    try {
      await work();
    } catch (failure) {
      setError(errorText(failure));
      return;
    }
    // The reload is awaited first, so the parent hears of the change after this view has asked for
    // the new details.
    await reload();
    onChanged();
  };

  // True for a share that came from another device which is now offline. With `from` set and the
  // state "offline", the button reads "Take off the list"; with `from` set and another state there
  // is no button; without `from` it reads "Stop sharing this", whatever the state.
  const isLeftCopy = share.from !== undefined && syncState === "offline";
  const stop = async () => {
    const question = isLeftCopy
      ? `Take this copy off the list? Its files stay on this computer. When ${share.from} is connected again and still shares it, it comes back.`
      : "Stop sharing? The files on this computer are not touched.";
    // Declining leaves everything as it was, including an error that is already shown.
    if (!(await confirmed(question, isLeftCopy ? "Take off the list" : "Stop sharing"))) return;
    setError("");
    try {
      await sharesBridge.removeShare(shareId);
      // Closes instead of reloading, since the share that was shown here has just been removed.
      // When the removal fails, the view stays open with the error.
      onClosed();
      announce(`No longer shared: ${share.name}`);
    } catch (failure) {
      setError(errorText(failure));
    }
  };

  // A share with `from` names the device it comes from, takes its status from `copyText` instead
  // of `syncText`, and has no list of people with access. The Memory switch works by the share's
  // path, not its id, and is followed by `onIndexChanged`.
  return (
    <aside className="share-detail" aria-label={`Share ${share.name}`}>
      <header>
        <h3 className="named">{share.name}</h3>
        <DesktopPlaneBadge plane={share.planeBadge} of={share.name} facts={SHARE_FACTS} />
        <Button variant="quiet" small onClick={onClosed}>
          Close
        </Button>
      </header>
      {share.from && (
        <p>
          Kept in sync while {share.from} is connected. It lies in <code>{share.path}</code>. What you delete
          in it is deleted on {share.from} too, and a copy that you delete as a whole comes back: to have none
          here, stop sharing it there.
        </p>
      )}
      <p>{share.from ? copyText(syncState) : syncText(syncState)}</p>
      {share.leftOut && <p>{leftOutText(share.leftOut)}</p>}
      {share.missing && (
        <MissingFiles
          missing={share.missing}
          onAnswer={(remove) => void change(() => sharesBridge.answerMissing(shareId, remove))}
        />
      )}
      {shownError && <AlertLine>{shownError}</AlertLine>}

      <section aria-label="Add to Memory">
        <SwitchRow
          title="Add to Memory"
          note="These files are indexed and embedded on this computer so you can ask questions about them. In a chat with context on, their names and text go to the model."
          checked={share.askable}
          onChange={(on) =>
            void change(() =>
              on ? sharesBridge.addToIndex(share.path) : sharesBridge.removeFromIndex(share.path),
            ).then(onIndexChanged)
          }
        />
      </section>

      {!share.from && (
        <section aria-label="People with access">
          <h4 className="heading">People with access</h4>
          {share.members.length === 0 && <p>Nobody has access right now.</p>}
          <ul className="ruled-list">
            {share.members.map((member) => (
              <MemberRow key={member.memberId} shareId={shareId} member={member} onChange={change} />
            ))}
          </ul>
        </section>
      )}

      <section aria-label="Files">
        <h4 className="heading">Files ({formatSize(share.sizeBytes)})</h4>
        <ul className="share-tree">
          {share.tree.map(({ path, type, sizeBytes }) => (
            <li key={path}>
              {type === "folder" && <SvgIcon of={Folder} small />}
              {path}
              {type === "file" && <small> · {formatSize(sizeBytes)}</small>}
            </li>
          ))}
        </ul>
        {share.treeTruncated && <p className="note">Only the first entries are listed.</p>}
      </section>

      <section aria-label="Activity">
        <h4 className="heading">Recent activity</h4>
        <ul className="share-activity">
          {share.activity.map(({ at, text }) => (
            <li key={`${at} ${text}`}>
              {formatDateTime(at)} · {text}
            </li>
          ))}
        </ul>
      </section>

      {(!share.from || isLeftCopy) && (
        <div>
          <Button variant={isLeftCopy ? "quiet" : "danger"} small onClick={() => void stop()}>
            {isLeftCopy ? "Take off the list" : "Stop sharing this"}
          </Button>
        </div>
      )}
    </aside>
  );
}

interface MissingFilesInput {
  missing: NonNullable<ShareDetails["missing"]>;
  /**
   * `true` moves the files to the trash here too, `false` keeps them and sends them back. The
   * value goes on to `answerMissing` unchanged, so the two buttons must not trade places.
   */
  onAnswer(remove: boolean): void;
}

/** Deletes nothing by itself when very much is gone at once: a disk may be missing there. */
function MissingFiles({ missing: { count, device }, onAnswer }: MissingFilesInput) {
  // The count also picks the grammar: 1 gives "is missing" and "Move it", 3 gives "are missing"
  // and "Move them".
  return (
    <Notice kind="warning">
      <p>
        {pluralize(count, "file")} of this {count === 1 ? "is" : "are"} missing on {device} all of a sudden.
        Move {count === 1 ? "it" : "them"} to the trash here too?
      </p>
      <div className="row">
        <Button small onClick={() => onAnswer(false)}>
          Keep and send back
        </Button>
        <Button variant="danger" small onClick={() => onAnswer(true)}>
          Move to the trash
        </Button>
      </div>
    </Notice>
  );
}

interface MemberRowInput {
  shareId: string;
  member: Member;
  /**
   * This is the `change` of `ShareDetail`, so an update from a row ends in a reload, and the row
   * is drawn again from the new member data.
   */
  onChange(work: () => Promise<unknown>): Promise<void>;
}

function MemberRow({ shareId, member, onChange }: MemberRowInput) {
  const { memberId, permission, expiresAt } = member;
  // Also the value that the toggle sends as `readOnly`: a member with "contribute" gets `readOnly:
  // true`, any other gets `false`, so a click turns the present permission round.
  const mayChange = permission === "contribute";
  // The entry for the user's own devices has no read-only toggle; its end date and its access can
  // still be removed.
  const isOwn = memberId === OWN_DEVICES;
  // The union lets a call carry either the permission or the end date, so changing one does not
  // mention the other.
  const update = (change: { readOnly: boolean } | { clearExpiry: true }) =>
    void onChange(() => sharesBridge.updateShareMember({ shareId, memberId, ...change }));
  return (
    <li>
      <div>
        <strong>{member.handle}</strong>
        <small>{memberAccessText(member)}</small>
      </div>
      <div className="ruled-list__actions">
        {!isOwn && (
          <Button variant="quiet" small onClick={() => update({ readOnly: mayChange })}>
            {mayChange ? "Make read only" : "Allow changes"}
          </Button>
        )}
        {expiresAt && (
          <Button variant="quiet" small onClick={() => update({ clearExpiry: true })}>
            Remove end date
          </Button>
        )}
        <Button
          variant="quiet"
          small
          onClick={() => void onChange(() => sharesBridge.removeShareMember(shareId, memberId))}
        >
          Stop sharing with them
        </Button>
      </div>
    </li>
  );
}
