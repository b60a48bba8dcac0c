/** What is being sent and received, and which way it takes. */
import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import { SvgIcon } from "#ui/index.ts";
import { formatCount } from "../../lib/format.ts";
import { directionText, isDone, routeText, type Transfer } from "./shareTexts.ts";

/** Of a folder with thousands of files, the others would push all else off the page. */
const MOST_DONE = 10;

/**
 * Draws only what it is given; whether it is folded is its one piece of state. The heading counts
 * the whole list, also the transfers that are not shown.
 */
export function TransfersDrawer({ transfers }: { transfers: readonly Transfer[] }) {
  const [open, setOpen] = useState(true);
  // An empty file counts as done from the start, as 0 >= 0, and so has no progress bar.
  const done = transfers.filter(isDone);
  // New transfers are put in front by `mergeTransferProgress`, so the cut takes from the far end.
  // With 3 running and 12 done, 2 are cut, 13 are listed and the heading says 15.
  const earlier = done.slice(MOST_DONE);
  // Filtering the full list keeps its order, and a running transfer is never cut. `includes`
  // compares the objects themselves, which `done` shares with the list.
  const listed = transfers.filter((transfer) => !earlier.includes(transfer));
  return (
    <section className="transfers" aria-label="Transfers">
      <button type="button" className="heading" aria-expanded={open} onClick={() => setOpen(!open)}>
        <SvgIcon of={open ? ChevronDown : ChevronRight} small /> Transfers ({formatCount(transfers.length)})
      </button>
      {open && transfers.length === 0 && <p className="note">No transfers are running.</p>}
      {open && (
        <ul>
          {listed.map((transfer) => (
            <li key={transfer.transferId}>
              <strong>{transfer.name}</strong>
              <span>
                {directionText(transfer)} {transfer.peerLabel}
              </span>
              {!isDone(transfer) && (
                <progress
                  aria-label={transfer.name}
                  value={transfer.bytesTransferred}
                  max={transfer.bytesTotal || 1}
                />
              )}
              <small>{routeText(transfer.route)}</small>
            </li>
          ))}
        </ul>
      )}
      {open && earlier.length > 0 && (
        <p className="note">And {pluralize(earlier.length, "earlier transfer")}</p>
      )}
    </section>
  );
}
