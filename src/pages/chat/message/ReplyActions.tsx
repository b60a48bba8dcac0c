/** The row of what can be done with a reply. */

import { Undo2 } from "lucide-react";
import { Suspense, useRef, useState } from "react";
import { Button, CopyButton, SvgIcon } from "#ui/index.ts";
import { ModelPicker } from "../../../components/ModelPicker.tsx";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { getKeyedVendors } from "../../../lib/preferences/modelFilter.ts";
import { VerificationBadge } from "../details/VerificationBadge.tsx";
import { FeedbackButtons, reportFeedback } from "./Feedback.tsx";
import type { MessageItemProps } from "./props.ts";

const RewriteMessage = lazyPart(() => import("./RewriteMessage.tsx"));

/** The text right above the button, as it stands there, without the buttons of its code. */
function readShownAnswer(button: Element): string | undefined {
  const texts = button.closest(".reply")?.querySelectorAll(":scope > div > .prose") ?? [];
  const shown = [...texts]
    .findLast((text) => text.compareDocumentPosition(button) & Node.DOCUMENT_POSITION_FOLLOWING)
    ?.cloneNode(true);
  if (!(shown instanceof Element)) return undefined;
  for (const header of shown.querySelectorAll(".code > header")) header.remove();
  // The page's own headings stand above them there. Elsewhere, such low ones would be smaller than the text.
  return shown.innerHTML.replace(/(<\/?)h\d\b/g, "$1h3");
}

export function ReplyActions(props: MessageItemProps) {
  const { msg, onTryAnother, onOpenTrace } = props;
  /** Undefined until the panel is first opened; after that it keeps its choices while it is closed. */
  const [rewriting, setRewriting] = useState<boolean>();
  const rewriteButton = useRef<HTMLButtonElement>(null);
  const rewritableId = props.privacyMode === "smart" ? (msg.rewritten_id ?? msg.message_id) : undefined;
  return (
    <>
      <div className="reply__actions" aria-live="off">
        {msg.content && (
          <CopyButton
            variant="quiet"
            html={readShownAnswer}
            names={["Copy answer", "Answer copied"]}
            text={() => {
              reportFeedback(msg, "copied");
              return msg._rewritten ?? msg.content;
            }}
          />
        )}
        <FeedbackButtons message={msg} />
        <VerificationBadge
          verification={msg.verification}
          verifying={props.verifying}
          onRerun={props.onRerunVerification}
        />
        {rewritableId && (
          <Button
            ref={rewriteButton}
            variant="quiet"
            small
            title="Rewrite this message"
            aria-label="Rewrite ⤺"
            aria-expanded={Boolean(rewriting)}
            onClick={() => setRewriting(!rewriting)}
          >
            Rewrite <SvgIcon of={Undo2} small />
          </Button>
        )}
        {onTryAnother && <TryAnotherModel excludeVendor={props.excludeVendor} onPick={onTryAnother} />}
        {onOpenTrace && (
          <Button variant="quiet" small title="Open execution trace" onClick={() => onOpenTrace()}>
            trace
          </Button>
        )}
      </div>
      {rewritableId && rewriting !== undefined && (
        <Suspense>
          <RewriteMessage
            messageId={rewritableId}
            open={rewriting}
            onClose={() => {
              setRewriting(false);
              rewriteButton.current?.focus();
            }}
            onRewritten={(result) => props.onRewrite?.(result)}
          />
        </Suspense>
      )}
    </>
  );
}

/** The picker loads the model list, so it only stands there while it is open. */
function TryAnotherModel({
  excludeVendor,
  onPick,
}: {
  excludeVendor: string | null | undefined;
  /** Without a pin Corvane picks, as for the first answer. */
  onPick(pin: string | null): void;
}) {
  const [picker, setPicker] = useState<"never opened" | "open" | "closed">("never opened");
  if (picker !== "open") {
    return (
      <Button
        variant="quiet"
        small
        title="Re-run this prompt with a different model"
        autoFocus={picker === "closed"}
        onClick={() => setPicker("open")}
      >
        try another model
      </Button>
    );
  }
  return (
    <ModelPicker
      defaultOpen
      dropUp
      userVendorKeys={getKeyedVendors()}
      excludeVendor={excludeVendor}
      onClose={() => setPicker("closed")}
      onChange={(pin) => {
        setPicker("closed");
        onPick(pin);
      }}
    />
  );
}
