/** Says in plain words who answered, what was used and what it cost, and opens the details. */

import { Suspense, useState } from "react";
import { LinkButton } from "#ui/index.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { answerSummaryParts, answerWarnings } from "./labels.ts";

/**
 * Fetched apart from the chat, and rendered only once Details has been pressed. Closing the dialog
 * removes it again.
 */
const AnswerDetailsDialog = lazyPart(() => import("../details/AnswerDetailsDialog.tsx"));

/**
 * Joins the facts about an answer in one line and keeps the warnings in a span of their own, so
 * that they can be styled apart.
 */
export function AnswerSummaryLine({
  message,
  modelName,
  onOpenTrace,
}: {
  message: ChatMessage;
  modelName: string | undefined;
  onOpenTrace: (() => void) | undefined;
}) {
  const [open, setOpen] = useState(false);
  const parts = answerSummaryParts(message, modelName);
  const warnings = answerWarnings(message);
  // A single warning is enough to show the line, even with no other parts. With neither, the
  // Details button goes too.
  if (parts.length + warnings.length === 0) return null;
  return (
    <div className="turn__foot reply__summary" aria-live="off">
      <span>{parts.join(" · ")}</span>
      {warnings.length > 0 && <span className="reply__warning">{warnings.join(" · ")}</span>}
      <LinkButton aria-haspopup="dialog" aria-expanded={open} onClick={() => setOpen(true)}>
        Details
      </LinkButton>
      {open && (
        <Suspense>
          <AnswerDetailsDialog
            message={message}
            modelName={modelName}
            onClose={() => setOpen(false)}
            onOpenTrace={onOpenTrace}
          />
        </Suspense>
      )}
    </div>
  );
}
