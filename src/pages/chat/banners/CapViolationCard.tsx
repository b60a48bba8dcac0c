/** Says why the service refused a turn, and offers the ways out that it named. */
import { Link } from "react-router";
import type { CapViolation, CapViolationAction } from "#common/chat/wire.ts";
import { Button, isSafeUrl, Notice } from "#ui/index.ts";

/**
 * Keyed by the code in the refusal's `error`. A code that isn't listed, or none at all, gets the
 * title "Error", so the card still appears with the service's message.
 */
const CAP_VIOLATION_TITLES = new Map([
  ["budget_exceeded", "Budget reached"],
  ["byok_key_missing", "API key required"],
  ["byok_vault_locked", "Vault locked"],
  ["cost_cap_exceeded", "Spending limit reached"],
  ["quota_exceeded", "Message quota reached"],
  ["keyless_email_unverified", "Verify your email"],
  ["vendor_blocked", "Vendor blocked"],
  ["stays_here", "This chat has stayed on this computer"],
]);

interface Handlers {
  onDismiss(): void;
  onUnlockVault(): void;
  onPickModel(pin: string): void;
}

function CapViolationActionLink({
  action,
  onDismiss,
  onUnlockVault,
  onPickModel,
}: Handlers & { action?: CapViolationAction | undefined }) {
  // Covers an absent action as well as one without a label, so the card can pass both of its slots
  // on unchecked.
  if (!action?.label) return null;
  const { label, kind, target, target_web } = action;
  if (kind === "unlock")
    return (
      <Button small onClick={onUnlockVault}>
        {label}
      </Button>
    );
  // Here `target` is the pin of a model, while for "external" it is an address.
  if (kind === "pick_model" && target)
    return (
      <Button small onClick={() => onPickModel(target)}>
        {label}
      </Button>
    );
  if (kind === "external" && target && isSafeUrl(target))
    return (
      <a className="button button--s" href={target} target="_blank" rel="noopener noreferrer">
        {label}
      </a>
    );
  // What can't be followed is shown as plain text. The pattern admits paths within the app:
  // "/app/vendors" passes, while "//host" and "/\host" fail, since browsers read both as another
  // host. An "external" action that gets this far had no acceptable address and must not turn into
  // a link within the app.
  if (kind === "external" || !target_web || !/^\/(?![/\\])/.test(target_web))
    return <span className="note">{label}</span>;
  // Following the link also dismisses the card, so it no longer stands there on the way back.
  return (
    <Link
      className="button button--s"
      to={target_web === "/app/settings/developer" ? "/app/vendors" : target_web}
      onClick={onDismiss}
    >
      {label}
    </Link>
  );
}

export function CapViolationCard({ error, ...handlers }: Handlers & { error: CapViolation }) {
  const { primary, secondary } = error.action ?? {};
  return (
    <Notice
      kind={error.error === "stays_here" ? "warning" : "error"}
      role="alert"
      title={CAP_VIOLATION_TITLES.get(error.error ?? "") ?? "Error"}
      onDismiss={handlers.onDismiss}
    >
      <div className="stack">
        <p>{error.message || "An error occurred."}</p>
        {(primary || secondary) && (
          <div className="row">
            <CapViolationActionLink action={primary} {...handlers} />
            <CapViolationActionLink action={secondary} {...handlers} />
          </div>
        )}
      </div>
    </Notice>
  );
}
