/** What is being sent and received, and which way it takes. */
import { ChevronDown, ChevronRight } from "lucide-react";
import { useState } from "react";
import { SvgIcon } from "#ui/index.ts";
import { directionText, isDone, routeText, type Transfer } from "./shareTexts.ts";

export function TransfersDrawer({ transfers }: { transfers: readonly Transfer[] }) {
  const [open, setOpen] = useState(true);
  return (
    <section className="transfers" aria-label="Transfers">
      <button type="button" className="heading" aria-expanded={open} onClick={() => setOpen(!open)}>
        <SvgIcon of={open ? ChevronDown : ChevronRight} small /> Transfers ({transfers.length})
      </button>
      {open && transfers.length === 0 && <p className="note">No transfers are running.</p>}
      {open && (
        <ul>
          {transfers.map((transfer) => (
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
    </section>
  );
}
