/** Has a model rewrite a reply, after showing what that will cost. */

import { X } from "lucide-react";
import { useState } from "react";
import { formatFixedUsd } from "#common/figures.ts";
import { AlertLine, Button, Chip, errorText, IconButton, useAction, useLoad } from "#ui/index.ts";
import { usageOfFailure } from "../../../lib/chat/usage.ts";
import { useOutgoingText } from "../../../lib/drafts/useDraft.ts";
import { isLevelAtLeast, useUserMode } from "../../../lib/preferences/userMode.tsx";
import {
  estimateRewrite,
  type RewriteEstimate,
  type RewriteRequest,
  type RewriteResult,
  rewriteReply,
} from "./api.ts";

/**
 * Taken from the request type, so the compiler rejects a chip whose instruction the endpoint
 * doesn't accept. "custom" belongs to it too, but has its own input instead of a chip.
 */
type Instruction = RewriteRequest["instruction"];

/**
 * The order counts beyond the look of the row, because the novice list is cut from its start.
 */
const REWRITE_INSTRUCTIONS: readonly (readonly [Instruction, string])[] = [
  ["shorten", "Shorter"],
  ["longer", "Longer"],
  ["more_professional", "More professional"],
  ["more_casual", "More casual"],
  ["eli5", "ELI5"],
  ["bullets", "As bullets"],
];
/**
 * Shorter, Longer and More professional. Moving an entry above them changes what novices are
 * offered.
 */
const NOVICE_INSTRUCTIONS = REWRITE_INSTRUCTIONS.slice(0, 3);

/** "claude-haiku-4-5" reads "haiku". The second part of "gpt-5" is no name, so that model keeps its id. */
const shortModelName = (model: string) => /^[^-]*-([a-z][^-]*)/i.exec(model)?.[1] ?? (model || "haiku");

/**
 * With 1200 tokens in, 300 out and the model "claude-haiku-4-5" this starts with "~1200 in / ~300
 * out" and ends with "(haiku)".
 */
const describeEstimate = ({ tokens_in, tokens_out_estimated, cost_usd_estimated, model }: RewriteEstimate) =>
  `~${tokens_in} in / ~${tokens_out_estimated} out · est. ${formatFixedUsd(cost_usd_estimated)} (${shortModelName(model)})`;

/**
 * A choice becomes a request object, the request loads an estimate, and only a loaded estimate
 * enables the Rewrite button. While closed the component stays mounted and draws nothing, which is
 * how the selected chip and the custom text outlive closing.
 */
export default function RewriteMessage({
  messageId,
  open,
  onClose,
  onRewritten,
}: {
  messageId: string;
  open: boolean;
  onClose(): void;
  /** A failed rewrite has no text, and may have cost something all the same. */
  onRewritten(result: Partial<RewriteResult>): void;
}) {
  const { level } = useUserMode();
  const [selected, setSelected] = useState<Instruction>();
  // The draft is stored under the message's id, so each reply has a custom instruction of its own.
  const [customText, setCustomText, removeSent] = useOutgoingText(`rewrite:${messageId}`);
  /** The request that the estimate on screen is for. Each choice makes a new object, and so a new estimate. */
  const [estimated, setEstimated] = useState<RewriteRequest>();
  // Until something is chosen the loader yields undefined and asks the service for nothing. The
  // request object serves as key and revision, so its identity, not its content, decides when to
  // load again.
  const estimate = useLoad(async () => estimated && estimateRewrite(estimated), {
    key: estimated,
    revision: estimated,
  });
  const rewrite = useAction();

  // custom_text goes along only with "custom". For any other instruction the spread gets false and
  // adds no field.
  const requestFor = (instruction: Instruction): RewriteRequest => ({
    message_id: messageId,
    instruction,
    ...(instruction === "custom" && { custom_text: customText }),
  });
  const select = (instruction: Instruction) => {
    // A failed rewrite is shown in preference to a failed estimate, so its old message would hide
    // how the new estimate went.
    rewrite.clearError();
    setSelected(instruction);
    setEstimated(requestFor(instruction));
  };
  const close = () => {
    rewrite.clearError();
    // Without a request there is no estimate, so after reopening the user has to choose again
    // before the Rewrite button works.
    setEstimated(undefined);
    onClose();
  };
  const submit = (instruction: Instruction) =>
    rewrite.run(async () => {
      // A failed call may still have used tokens. Its usage is handed up first, and then the
      // failure is thrown on, so that the action shows the error and the steps below are skipped:
      // the panel stays open with its choice and text.
      const result = await rewriteReply(requestFor(instruction)).catch((failure) => {
        const usage = usageOfFailure(failure);
        if (usage) onRewritten({ usage });
        throw failure;
      });
      onRewritten(result);
      setSelected(undefined);
      // Only now has the custom text been used. Removing it before the reply came would lose it on
      // a failure.
      if (instruction === "custom") removeSent(customText);
      close();
    }, "Rewrite failed");

  // This has to stay below all hooks, since React needs the same hooks to run in every render,
  // whether the panel is open or closed.
  if (!open) return null;
  const error = rewrite.error || (estimate.error && errorText(estimate.error, "Estimate failed"));
  // Loading counts only once a request exists, so the panel doesn't speak of estimating before
  // anything is chosen.
  const estimating = estimated && estimate.loading;
  return (
    <section className="reply-panel" aria-label="Rewrite this message">
      <header className="reply-panel__row">
        <h3 className="heading">Rewrite this message</h3>
        <IconButton className="reply__end" label="Close" icon={X} onClick={close} />
      </header>
      <div className="reply-panel__row">
        {(level === "novice" ? NOVICE_INSTRUCTIONS : REWRITE_INSTRUCTIONS).map(([instruction, label]) => (
          <Chip key={instruction} checked={selected === instruction} onClick={() => select(instruction)}>
            {label}
          </Chip>
        ))}
      </div>
      {isLevelAtLeast(level, "expert") && (
        <div className="reply-panel__row">
          <input
            className="input"
            aria-label="Custom instruction"
            placeholder="Custom instruction (e.g. rewrite as a tweet)"
            value={customText}
            onChange={(event) => setCustomText(event.target.value)}
          />
          <Button disabled={!customText.trim()} onClick={() => select("custom")}>
            Preview custom rewrite
          </Button>
        </div>
      )}
      {error && <AlertLine>{error}</AlertLine>}
      <div className="reply-panel__row">
        <span className="note" role="status">
          {estimating ? "Estimating cost…" : estimate.data && describeEstimate(estimate.data)}
        </span>
        <Button
          className="reply__end"
          variant="send"
          small
          disabled={!estimate.data || estimate.loading || Boolean(estimate.error)}
          busy={rewrite.busy && "Rewriting…"}
          onClick={() => selected && submit(selected)}
        >
          Rewrite
        </Button>
      </div>
    </section>
  );
}
