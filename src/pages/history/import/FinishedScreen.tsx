/** How an import or a paste ended. */
import { CircleCheck, TriangleAlert } from "lucide-react";
import { Link } from "react-router";
import { pluralize } from "#common/text.ts";
import { Button, LinkButton, SvgIcon } from "#ui/index.ts";
import { config } from "../../../lib/config.ts";
import type { BroughtMemories } from "./exportedMemories.ts";
import { type ImportResult, runImport } from "./importRun.ts";

/**
 * Builds one paragraph from the four counts. The added count is shown even at zero, while each
 * other sentence appears only above zero: added 1, present 0, refused 2 and waiting 1 gives "1
 * memory came along", two left out and one that waits for a decision. Memories that failed are not
 * told here, because the caller adds them to its own total.
 */
function MemoriesOutcome({ of: { added, waiting, present, refused } }: { of: BroughtMemories }) {
  return (
    <p className="lead">
      {added === 1 ? "1 memory" : `${added.toLocaleString()} memories`} came along.
      {present > 0 && ` ${pluralize(present, "was", "were")} there already.`}
      {refused > 0 && ` ${pluralize(refused, "was", "were")} left out, as your memory settings say.`}
      {waiting > 0 && (
        <>
          {" "}
          <Link to="/app/memory/reviews">{pluralize(waiting, "waits", "wait")} for your decision</Link>.
        </>
      )}
    </p>
  );
}

/**
 * Only the imported count is always told. A missing present or notes counts as 0, which drops its
 * sentence, and a missing deleted or memories drops its whole paragraph.
 */
export function FinishedScreen({
  result: { imported, present = 0, failed: failedConversations, deleted, notes = 0, memories },
  onMore,
}: {
  /**
   * Its deleted part carries both the records left out and the options to run them again. Bring
   * back spreads those options, but empties the notes so that this second run gets none, and sets
   * bringsBack.
   */
  result: ImportResult;
  onMore(): void;
}) {
  // Conversations and memories share one total, which decides the icon, the heading and the line
  // about trying again. With 0 failed conversations and 2 failed memories, the heading is "Import
  // finished" and the line counts 2. The fallback to 0 keeps the sum a number when no memories
  // were brought.
  const failed = failedConversations + (memories?.failed ?? 0);
  return (
    <div className="full-notice" role="status">
      <span className="pane-empty-state__icon">
        <SvgIcon of={failed === 0 ? CircleCheck : TriangleAlert} />
      </span>
      <h1 className="moment">{failed === 0 ? "All done!" : "Import finished"}</h1>
      <p className="lead">
        Imported {pluralize(imported, "conversation")} to your history.
        {present > 0 && ` ${pluralize(present, "was", "were")} there already.`}
      </p>
      {deleted && (
        <p className="lead">
          {pluralize(deleted.records.length, "was", "were")} left out, as you have deleted{" "}
          {deleted.records.length === 1 ? "it" : "them"} here.{" "}
          <LinkButton
            onClick={() => void runImport(deleted.records, { ...deleted, notes: [], bringsBack: true })}
          >
            Bring back
          </LinkButton>
        </p>
      )}
      {memories && <MemoriesOutcome of={memories} />}
      {failed > 0 && (
        <p className="lead">
          {failed} couldn't be added — try importing again
          {config.supportEmail && (
            <>
              {" "}
              or <a href={`mailto:${config.supportEmail}`}>let us know</a>
            </>
          )}
          .
        </p>
      )}
      {notes > 0 && (
        <p className="lead">
          {notes === 1 ? "A note" : `${notes} notes`} that the other assistant kept about you came along.{" "}
          <Link to="/app/memory/imports">See what it remembered</Link>
        </p>
      )}
      <div className="full-notice__ways">
        <Link className="button button--primary" to="/app/chat">
          Start chatting →
        </Link>
        <Button onClick={onMore}>Import more</Button>
      </div>
    </div>
  );
}
