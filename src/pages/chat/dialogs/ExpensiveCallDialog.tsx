/** Asks before a turn that the service expects to be expensive, or whose routing plan the account wants to see. */
import type { ConfirmationRequired } from "#common/chat/wire.ts";
import { Button, Dialog } from "#ui/index.ts";
import { formatUsd } from "../../../lib/format.ts";

/**
 * A reason from the service takes the place of the cost sentence, but the amount still stands on
 * the button when `showsCost` is set. Closing the dialog by other means than its buttons counts as
 * cancelling.
 */
export function ExpensiveCallDialog({
  response,
  showsCost,
  isVerified,
  onProceed,
  onCancel,
}: {
  response: ConfirmationRequired;
  showsCost: boolean;
  /** Other models check the answer afterwards, which the service's figure leaves out. */
  isVerified: boolean;
  /**
   * Called without an argument to go on as planned, or with "cached" to take the match that the
   * service has found. That second button appears only when the reply reports such a match.
   */
  onProceed(choice?: "cached"): void;
  onCancel(): void;
}) {
  // The service counts in cents: 125 becomes 1.25 before formatting. A missing estimate counts as
  // 0.
  const amount = formatUsd((response.estimated_cost_cents ?? 0) / 100);
  return (
    <Dialog
      open
      size={response.cached_match_available ? "lg" : "sm"}
      title={response.routing_plan ? "Routing plan" : "Expensive call"}
      description={
        <>
          {response.routing_plan && `${response.routing_plan} `}
          {response.reason && `${response.reason} `}
          {showsCost && !response.reason && (
            <>
              This response will cost approximately <span className="cost">{amount}</span>.{" "}
            </>
          )}
          {isVerified && "Verifying it with three other models costs extra, in about five more calls. "}
          Proceed?
        </>
      }
      onOpenChange={onCancel}
      foot={
        <>
          <Button variant="quiet" onClick={onCancel}>
            Cancel
          </Button>
          {response.cached_match_available && (
            <Button onClick={() => onProceed("cached")}>Use cached match instead</Button>
          )}
          <Button variant="send" onClick={() => onProceed()}>
            {showsCost ? `Proceed (${amount})` : "Proceed"}
          </Button>
        </>
      }
    />
  );
}
