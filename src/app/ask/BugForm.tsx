/** The Ask widget's form for a bug report. */
import { Button, Checkbox, Field, Notice, Select, TextAreaField } from "#ui/index.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import type { useBugReport } from "./useBugReport.ts";

/**
 * Renders the draft of a bug report as controlled fields and keeps no state of its own. A
 * keystroke or choice goes to `edit` as a partial change and comes back in `draft`, and submitting
 * runs `send`. The outcome returns as `status`, which picks the notice shown beside the button.
 */
const SEVERITIES = [
  ["blocks_me", "Blocks me"],
  ["annoying", "Annoying"],
  ["cosmetic", "Cosmetic"],
] as const;

/**
 * The keys are the non-null values of `status` in `useBugReport`, and the chosen entry is spread
 * into Notice as its props, so a new status there needs an entry here. Only "queued" is an alert,
 * because that report has not left the browser yet.
 */
const STATUS_LINES = {
  sent: { kind: "success", role: "status", children: "Report sent. Thank you." },
  saved: {
    kind: "info",
    role: "status",
    children: "Report saved. The feedback tracker is temporarily unavailable.",
  },
  queued: {
    kind: "error",
    role: "alert",
    children: "Could not reach the reporter. Your report is queued and will retry on the next launch.",
  },
} as const;

export function BugForm({
  report: { draft, edit, status, sending, send },
}: {
  report: ReturnType<typeof useBugReport>;
}) {
  // The button is disabled by the same trimmed test that `send` makes, so a field holding only
  // spaces cannot be submitted. While `status` is null no notice is rendered.
  return (
    <form className="ask__form" onSubmit={onSubmit(send)}>
      <div className="ask__body">
        <p className="note">
          Tell us what went wrong. Diagnostics are attached automatically; conversation content is excluded
          unless you opt in.
        </p>
        <TextAreaField
          label="What happened"
          required
          rows={5}
          maxLength={10_000}
          value={draft.happened}
          onChange={({ target }) => edit({ happened: target.value })}
        />
        <TextAreaField
          label="What did you expect?"
          rows={3}
          maxLength={5_000}
          value={draft.expected}
          onChange={({ target }) => edit({ expected: target.value })}
        />
        <Field label="Severity">
          <Select value={draft.severity} options={SEVERITIES} onPick={(severity) => edit({ severity })} />
        </Field>
        <Checkbox
          checked={draft.include_context}
          onChange={({ target }) => edit({ include_context: target.checked })}
        >
          Include my last conversation with this report
        </Checkbox>
      </div>
      <div className="ask__send">
        {status && <Notice {...STATUS_LINES[status]} />}
        <Button type="submit" variant="send" busy={sending && "Sending…"} disabled={!draft.happened.trim()}>
          Send report
        </Button>
      </div>
    </form>
  );
}
