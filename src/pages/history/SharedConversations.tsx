/** The shares that the user has made of conversations, to filter and revoke. */
import { Link2 } from "lucide-react";
import { useState } from "react";
import type { ConversationShare } from "#common/api/history.ts";
import { AlertLine, Badge, Button, Select, Skeleton, useAction, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { listShares, revokeShare, revokeShares, type ShareFilter } from "./api.ts";
import { useSelection } from "./useSelection.ts";

/**
 * A mode or target type that these tables lack is no error: the lookup gives undefined, and the
 * row then shows the raw value, so a new kind of share still gets a badge.
 */
const SHARE_MODE_LABELS: Record<string, string> = { copy: "Copy", link: "Link" };
const SHARE_TARGET_LABELS: Record<string, string> = {
  user: "Person",
  group: "Group",
  room: "Room",
  space: "Space",
  public: "Anyone with the link",
};
/**
 * The empty string stands for no filter here and in TARGET_OPTIONS. The handlers turn it into
 * undefined before it reaches the filter, and `value` turns undefined back into the empty string,
 * so the first option is shown.
 */
const MODE_OPTIONS = [
  ["", "All modes"],
  ["copy", "Copy"],
  ["link", "Link"],
] as const;
const TARGET_OPTIONS = [
  ["", "All targets"],
  ["user", "People"],
  ["group", "Groups"],
  ["room", "Rooms"],
  ["space", "Spaces"],
  ["public", "Public links"],
] as const;

/**
 * A share without a date gets a dash, because `new Date` would make "Invalid Date" or 1970 of a
 * missing value. The undefined locale leaves the date's wording to the browser.
 */
const sharedOn = ({ created_at }: ConversationShare) =>
  created_at
    ? new Date(created_at).toLocaleDateString(undefined, { month: "short", day: "numeric", year: "numeric" })
    : "—";

export default function SharedConversations() {
  const [filter, setFilter] = useState<ShareFilter>({ mode: undefined, target_type: undefined });
  // The filter is both what is asked for and the key of the load, so a pick in either Select gives
  // a new key with the new question.
  const shares = useLoad(() => listShares(filter), { key: filter });
  // The selection is kept apart from the loaded rows. That is why ids stay selected when a filter
  // takes their rows off the list.
  const selection = useSelection();
  // Two actions keep the states apart: revoking a single row doesn't make the batch button say
  // "Revoking...".
  const [single, batch] = [useAction(), useAction()];
  const selectedCount = selection.ids.size;
  // With two shares selected and a filter that lists only one of them, `listed` lacks the other id
  // and hiddenCount is 1. While no data is there the set is empty, and each selected id counts as
  // hidden.
  const listed = new Set(shares.data?.map(({ id }) => id));
  const hiddenCount = [...selection.ids].filter((id) => !listed.has(id)).length;
  const error = single.error || batch.error;
  const isFiltered = Boolean(filter.mode || filter.target_type);

  // The row goes only after the service has agreed; if the request fails, the lines after it don't
  // run, and the row and its selection stay as they were.
  const revokeOne = (id: string) =>
    single.run(async () => {
      await revokeShare(id);
      shares.setData((listed) => listed.filter((share) => share.id !== id));
      // The id must leave the selection too, or it would go on being counted, now as hidden by the
      // filter, and be sent again with the next batch.
      selection.mark([id], false);
    });
  // This sends all selected ids, also those that the filter hides, which is why the button's
  // number is selectedCount and the note beside it names the hidden ones.
  const revokeSelected = () =>
    batch.run(async () => {
      await revokeShares([...selection.ids]);
      // Cleared only after a successful request, so that a failed batch can be tried again with
      // the same selection. The list is then loaded anew under the current filter.
      selection.replace([]);
      await shares.reload();
    });

  return (
    <div className="page flow">
      <PageIntro title="Shared">
        All conversations you have shared, across every space, room, group, and connection.
      </PageIntro>
      <div className="row">
        <Select
          aria-label="Filter by share mode"
          value={filter.mode ?? ""}
          options={MODE_OPTIONS}
          onPick={(mode) => setFilter({ ...filter, mode: mode || undefined })}
        />
        <Select
          aria-label="Filter by share target"
          value={filter.target_type ?? ""}
          options={TARGET_OPTIONS}
          onPick={(type) => setFilter({ ...filter, target_type: type || undefined })}
        />
      </div>
      {Boolean(shares.data?.length) && (
        <div className="row">
          <Button small onClick={() => selection.replace(shares.data?.map(({ id }) => id) ?? [])}>
            Select all
          </Button>
          {selectedCount > 0 && (
            <>
              <span className="note">
                {selectedCount} selected
                {hiddenCount > 0 && `, ${hiddenCount} of them hidden by the filter`}
              </span>
              <Button small variant="quiet" onClick={() => selection.replace([])}>
                Clear
              </Button>
              <Button small variant="danger" busy={batch.busy && "Revoking..."} onClick={revokeSelected}>
                Revoke {selectedCount}
              </Button>
            </>
          )}
        </div>
      )}
      <QueryError error={shares.error} onRetry={shares.reload} />
      {error && <AlertLine>{error}</AlertLine>}
      {shares.loading && !shares.data && <Skeleton label="Loading..." />}
      {shares.data?.length === 0 && (
        <EmptyPanel
          icon={Link2}
          title={isFiltered ? "No active shares match these filters" : "No active shares"}
          text={isFiltered ? "Others may be active." : "Conversations you share will appear here."}
        />
      )}
      <ul className="ruled-list">
        {shares.data?.map((share) => (
          <li key={share.id}>
            <input
              type="checkbox"
              aria-label={`Select the share with ${share.target_id.slice(0, 8)}`}
              checked={selection.ids.has(share.id)}
              onChange={({ target }) => selection.mark([share.id], target.checked)}
            />
            <div className="ruled-list__main">
              <p className="row">
                <Badge>{SHARE_MODE_LABELS[share.mode] ?? share.mode}</Badge>
                <Badge>{SHARE_TARGET_LABELS[share.target_type] ?? share.target_type}</Badge>
                <span>{share.target_id.slice(0, 8)}…</span>
              </p>
              {share.note && <p>{share.note}</p>}
              <p className="note">Shared {sharedOn(share)}</p>
            </div>
            <Button
              small
              variant="danger"
              aria-description={`The share with ${share.target_id.slice(0, 8)}`}
              onClick={() => revokeOne(share.id)}
            >
              Revoke
            </Button>
          </li>
        ))}
      </ul>
    </div>
  );
}
