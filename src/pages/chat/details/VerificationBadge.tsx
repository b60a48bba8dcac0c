/** How far the service trusts an answer that it has checked; pressing it shows why. */

import { Suspense, useState } from "react";
import type { ReplyVerification } from "#common/chat/wire.ts";
import { SvgIcon } from "#ui/index.ts";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { VERDICTS } from "./verdicts.ts";

/**
 * Shows a check's score as a button, coloured by its verdict, and loads the details only when they
 * are first opened. A running check comes before any earlier result, and an answer without a
 * usable result shows nothing. The dialog gets the verdict that was looked up here, so both show
 * the same one.
 */
const VerificationDetails = lazyPart(() => import("./VerificationDetails.tsx"));

export function VerificationBadge({
  verification,
  verifying,
  onRerun,
}: {
  verification: ReplyVerification | null | undefined;
  verifying: boolean | undefined;
  onRerun: (() => void) | undefined;
}) {
  // Outlives a new check: details left open vanish while it runs and return with its result.
  const [open, setOpen] = useState(false);
  if (verifying) {
    return (
      <span className="badge" role="status" title="Verification in progress">
        <span className="thinking">Verifying</span>
      </span>
    );
  }
  const verdict = VERDICTS.get(verification?.verdict);
  // The loose comparison catches null and undefined but not 0, so the lowest score still appears,
  // as "0%".
  if (!verification || !verdict || verification.verify_level === "off" || verification.score == null)
    return null;
  return (
    <>
      <button
        type="button"
        className={`badge badge--${verdict.tone}`}
        title="View verification details"
        aria-haspopup="dialog"
        onClick={() => setOpen(true)}
      >
        <SvgIcon of={verdict.icon} small /> {verification.score}%
      </button>
      {open && (
        <Suspense>
          <VerificationDetails
            verdict={verdict}
            verification={verification}
            onClose={() => setOpen(false)}
            onRerun={onRerun}
          />
        </Suspense>
      )}
    </>
  );
}
