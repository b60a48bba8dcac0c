/** The templates that wait for an administrator before they go public. */
import { Check } from "lucide-react";
import { useState } from "react";
import type { ModerationQueueItem } from "#common/api/admin/moderation.ts";
import { pluralize } from "#common/text.ts";
import { AlertLine, Badge, Button, PaneEmptyState, SvgIcon, useAction, useLoad } from "#ui/index.ts";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { useDraft } from "../../lib/drafts/useDraft.ts";
import { approveTemplate, loadModerationQueue, rejectTemplate } from "./api.ts";

/**
 * Shows the templates in the queue and sends an approval or a rejection for each. An item goes by
 * its slug or, where that is empty, by its id. That same text names the draft of the reason, the
 * React key, the item in the request and the card to remove, so all of them have to come from
 * here. After a decision the page filters the item out of the loaded queue without asking the
 * service again.
 */
const slugOf = (item: ModerationQueueItem) => item.slug || item.id;

function ModerationQueueCard({ item, onDecided }: { item: ModerationQueueItem; onDecided(): void }) {
  const [showsBody, setShowsBody] = useState(false);
  // The draft carries the item's own name, so reasons begun on several cards do not mix.
  const [reason, setReason] = useDraft<string>(`moderation:${slugOf(item)}`, "");
  const decision = useAction();
  // Approving and rejecting differ only in the request they hand in. Approval passes the
  // content_hash that was loaded with the item; rejection passes the reason, which may be empty.
  // Sharing one action gives the card a single place for errors.
  const decide = (send: (slug: string) => Promise<unknown>) =>
    decision.run(async () => {
      // The order matters. If the request fails, neither of the next two steps runs, and the card
      // keeps its reason for another try. The draft is cleared before onDecided, which takes this
      // card off the page.
      await send(slugOf(item));
      setReason("");
      onDecided();
    });
  return (
    <li>
      <div className="report__head">
        <div>
          <p className="row">
            <Badge>{item.kind}</Badge> <strong>{item.name}</strong>
          </p>
          <p className="note">{`${item.author_handle || "unknown"} · v${item.current_version}`}</p>
          {item.description && <p className="lead">{item.description}</p>}
        </div>
        <div className="row">
          <Button variant="quiet" small aria-expanded={showsBody} onClick={() => setShowsBody(!showsBody)}>
            {showsBody ? "Hide" : "View JSON"}
          </Button>
          <Button small onClick={() => decide((slug) => approveTemplate(slug, item.content_hash))}>
            Approve
          </Button>
          <Button variant="danger" small onClick={() => decide((slug) => rejectTemplate(slug, reason))}>
            Reject
          </Button>
        </div>
      </div>
      {showsBody && item.body !== undefined && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long template scrolls, by keyboard too
        <pre className="report-excerpt" tabIndex={0}>
          {JSON.stringify(item.body, null, 2)}
        </pre>
      )}
      <input
        className="input"
        aria-label={`Rejection reason for ${item.name}`}
        placeholder="Rejection reason (optional)"
        maxLength={2_000}
        value={reason}
        onChange={(event) => setReason(event.target.value)}
      />
      {decision.error && <AlertLine>{decision.error}</AlertLine>}
    </li>
  );
}

export default function AdminModeration() {
  const queue = useLoad(loadModerationQueue);
  // Takes the slug or the id, whichever slugOf gave to the card. The number of pending items comes
  // from the length of the same list, so it falls with each decision, and the empty state follows
  // the last one.
  const remove = (slug: string) => queue.setData((items) => items.filter((item) => slugOf(item) !== slug));
  return (
    <ReportPage title="Template Moderation" lead="Review community submissions before they go public.">
      <ReportState of={queue} loading="Loading queue…">
        {(items) =>
          items.length === 0 ? (
            <PaneEmptyState icon={<SvgIcon of={Check} />} text="Queue is empty — all caught up!" />
          ) : (
            <div>
              <p className="note">{`${pluralize(items.length, "item")} pending review`}</p>
              <ul className="report-list">
                {items.map((item) => (
                  <ModerationQueueCard
                    key={slugOf(item)}
                    item={item}
                    onDecided={() => remove(slugOf(item))}
                  />
                ))}
              </ul>
            </div>
          )
        }
      </ReportState>
    </ReportPage>
  );
}
