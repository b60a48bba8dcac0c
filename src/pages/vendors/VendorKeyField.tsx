/** One vendor's key, checked with the vendor while it is typed. */
import { type KeyboardEventHandler, useEffect, useId, useRef, useState } from "react";
import { KeyInput } from "../../components/KeyInput.tsx";
import { createLatestOnly } from "../../lib/latestOnly.ts";
import { validateVendorKey } from "../../lib/vault/validateVendorKey.ts";
import type { KeyVendor } from "./keyVendors.ts";

/**
 * Each change restarts this wait, so a key typed with 100 ms between characters goes to the vendor
 * once, 500 ms after the last of them.
 */
const PAUSE_MS = 500;

export type KeyStatus = "pending" | "valid" | "invalid";

/**
 * The status is null and the key empty from the moment the text changes until its check is
 * answered. The owner never receives "pending", which only the field itself shows. An answer
 * brings the trimmed key, also when it was refused.
 */
export interface KeyReport {
  status: KeyStatus | null;
  /** Why the vendor did not answer, in its own words. */
  reason?: string | undefined;
  key: string;
}

const MARKS = {
  pending: ["⏳", "Checking"],
  valid: ["✓", "Valid"],
  invalid: ["✗", "Not accepted"],
} as const;

export function VendorKeyField({
  vendor,
  onReport,
  ...input
}: {
  vendor: KeyVendor;
  autoFocus?: boolean;
  onKeyDown?: KeyboardEventHandler;
  onReport(report: KeyReport): void;
}) {
  const [text, setText] = useState("");
  const [status, setStatus] = useState<KeyStatus | null>(null);
  const [latest] = useState(createLatestOnly);
  const timer = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const id = useId();

  // After unmounting, a waiting check must not start, and a late answer must not reach the owner.
  useEffect(
    () => () => {
      clearTimeout(timer.current);
      latest.withdraw();
    },
    [latest],
  );

  const check = async (key: string) => {
    const isCurrent = latest.begin();
    setStatus("pending");
    // A check that throws gives undefined here, and so ends as "invalid" without a reason.
    const reply = await validateVendorKey(vendor.id, key).catch(() => undefined);
    // Text typed meanwhile has withdrawn this check, and its answer would mark a different key.
    if (!isCurrent()) return;
    const result = reply?.valid ? "valid" : "invalid";
    setStatus(result);
    onReport({ status: result, key, reason: reply?.reason });
  };

  const onType = (typed: string) => {
    latest.withdraw();
    clearTimeout(timer.current);
    setText(typed);
    setStatus(null);
    // The owner hears of the change before the pause, so it cannot go on saving a key that is no
    // longer in the field.
    onReport({ status: null, key: "" });
    const key = typed.trim();
    // Blank text starts no check and leaves the status at null.
    if (key) timer.current = setTimeout(() => void check(key), PAUSE_MS);
  };

  const mark = status && MARKS[status];
  return (
    <div className="field">
      <div className="card-head">
        <label htmlFor={id}>{vendor.label}</label>
        <a className="note" href={vendor.keyPage} target="_blank" rel="noopener noreferrer">
          Get key →
        </a>
      </div>
      <div className="vendor-key">
        <KeyInput
          {...input}
          id={id}
          className="input--code"
          aria-label={`${vendor.label} API key`}
          placeholder={vendor.keyForm}
          value={text}
          onChange={(event) => onType(event.target.value)}
        />
        <span className={`vendor-key__mark vendor-key__mark--${status}`} role="status">
          {mark && (
            <>
              <span aria-hidden="true">{mark[0]}</span>
              <span className="unseen">{mark[1]}</span>
            </>
          )}
        </span>
      </div>
    </div>
  );
}
