/** The caps that administrators set on users, teams and projects. */
import { Plus, Trash2, TriangleAlert } from "lucide-react";
import { useState } from "react";
import type { BudgetEnvelope } from "#common/api/budgets.ts";
import { capitalize } from "#common/text.ts";
import { Badge, Button, IconButton, Meter, PaneEmptyState, SvgIcon, useLoad } from "#ui/index.ts";
import { ReportPage, ReportState } from "../../components/report/index.ts";
import { useFormDraft } from "../../lib/drafts/useDraft.ts";
import { formatDollars } from "../../lib/format.ts";
import { deleteEnvelope, loadEnvelopes, loadUsualBudget } from "./api.ts";
import { BREACH_ACTION_LABELS, EMPTY_ENVELOPE, EnvelopeForm } from "./envelopes/EnvelopeForm.tsx";

/**
 * Lists the budget envelopes with a meter for each, and lets an administrator add and delete them.
 * The list is not changed in place: saving and deleting both load it anew. Whether the form is
 * open is kept apart from its draft, so cancelling here only hides the form. The usual budget is
 * loaded separately, and its note does not hold up the list. From the percentage below on, a card
 * warns that its cap is near.
 */
const NEAR_LIMIT_PERCENT = 90;

function EnvelopeCard({ envelope, onDelete }: { envelope: BudgetEnvelope; onDelete(): void }) {
  const { scope, name, period, on_breach, current_usage_usd: used, cap_usd: cap } = envelope;
  // Rounded to whole percent and held at 100 for the meter: 45 used of a cap of 50 gives 90, and
  // 60 of 50 gives 100 rather than 120. The amount written beside the meter is not cut, so
  // overspending can still be read there.
  const percent = Math.min(100, Math.round((used / cap) * 100));
  // Compares the rounded figure, so 44.80 of 50, which is 89.6 percent, already counts as 90 and
  // warns. An envelope above its cap warns as well, since it stands at 100.
  const isNearLimit = percent >= NEAR_LIMIT_PERCENT;
  return (
    <li>
      <p className="report-line">
        <strong>{capitalize(scope)}</strong>
        <span>{period}</span>
        <Badge>{BREACH_ACTION_LABELS[on_breach]}</Badge>
        <span className="note report-line__grow">{name}</span>
        <IconButton label="Delete envelope" aria-description={name} icon={Trash2} onClick={onDelete} />
      </p>
      <Meter
        label="Used"
        value={percent}
        tone={isNearLimit ? "danger" : "cost"}
        start={`${formatDollars(used)} used`}
        end={`cap: ${formatDollars(cap, 2)}`}
      />
      {isNearLimit && (
        <p className="row report-tone--danger">
          <SvgIcon of={TriangleAlert} small /> Near limit
        </p>
      )}
    </li>
  );
}

export default function BudgetsAdmin() {
  const envelopes = useLoad(loadEnvelopes);
  // Undefined until the amount has arrived. The note below tests for a number rather than for a
  // truthy value, so a usual budget of 0 is still explained.
  const usual = useLoad(loadUsualBudget).data?.monthly_usd;
  const [isAdding, setIsAdding] = useState(false);
  // The draft lives in the page and not in the form, which is unmounted whenever it is closed.
  const [draft, changeDraft] = useFormDraft("admin:envelope", EMPTY_ENVELOPE);
  // After a failure too: the list then shows that the envelope is still there.
  const remove = (id: string) => deleteEnvelope(id).then(envelopes.reload, envelopes.reload);

  // Called by the form once the envelope is saved. Cancelling takes another path, which leaves the
  // draft alone.
  function finishAdding() {
    setIsAdding(false);
    // Without an argument this drops the draft, so the next envelope does not begin with the
    // values of the one just saved.
    changeDraft();
    // Not waited for: the form is closed already, and the new envelope appears when the list has
    // come.
    void envelopes.reload();
  }

  // The text for an empty list is held back while the form is open, so it does not stand below an
  // envelope that is just being written.
  return (
    <ReportPage
      title="Budget Envelopes"
      actions={
        <Button onClick={() => setIsAdding(true)}>
          <SvgIcon of={Plus} small /> Add Envelope
        </Button>
      }
    >
      {isAdding && (
        <EnvelopeForm
          draft={draft}
          onChange={changeDraft}
          onSaved={finishAdding}
          onCancel={() => setIsAdding(false)}
        />
      )}
      {typeof usual === "number" && (
        <p className="note">
          Each account can spend {formatDollars(usual, 2)} a month on this service's keys, unless it has a
          budget of its own here. All whom one member has invited can spend five times that amount together,
          so they can be stopped earlier. A budget of its own also counts, and stops, what the account asks on
          its own keys. One that only warns stops nothing: the account can then spend more than that. The
          operator can change the usual amount with CORVANE_VENDOR_KEYS_BUDGET.
        </p>
      )}
      <ReportState of={envelopes}>
        {(list) =>
          list.length === 0 ? (
            !isAdding && <PaneEmptyState text="No budget envelopes configured." />
          ) : (
            <ul className="report-list">
              {list.map((envelope) => (
                <EnvelopeCard key={envelope.id} envelope={envelope} onDelete={() => remove(envelope.id)} />
              ))}
            </ul>
          )
        }
      </ReportState>
    </ReportPage>
  );
}
