/** Sets up the keys of several model vendors at once: choose, paste, done. */

import { Fragment, useState } from "react";
import { Link } from "react-router";
import { vendorLabel } from "#common/vendors.ts";
import { Button, cx } from "#ui/index.ts";
import { failureText } from "../../lib/api/errors.ts";
import { useContentKey } from "../../lib/vault/useContentKey.tsx";
import { saveVendorKey } from "./api.ts";
import { BULK_VENDORS, type BulkVendorId } from "./keyVendors.ts";
import { type KeyReport, VendorKeyField } from "./VendorKeyField.tsx";

/**
 * The step state is an index into this list: 0 selects, 1 pastes, 2 shows the outcome. Reordering
 * the names would part them from the content shown below.
 */
const STEPS = ["Select vendors", "Paste keys", "Done"] as const;
const VENDORS_PAGE = "/app/settings/vendors";

/**
 * Each vendor that was tried ends in exactly one of the two lists. Vendors without a valid key are
 * not tried and appear in neither.
 */
interface Outcome {
  saved: BulkVendorId[];
  failed: { vendor: BulkVendorId; message: string }[];
}

const keys = (count: number) => (count === 1 ? "key" : "keys");

/**
 * Keeps the state of all steps here, because each step's content is unmounted when another one is
 * shown. The fields report into one record by vendor id, and save works through those that are
 * valid.
 */
export default function VendorsBulk() {
  const [ensureContentKey, vaultDialogs] = useContentKey();
  const [step, setStep] = useState(0);
  // Starts with every bulk vendor selected, so the user takes away rather than adds.
  const [selected, setSelected] = useState<readonly BulkVendorId[]>(BULK_VENDORS.map(({ id }) => id));
  const [reports, setReports] = useState<Partial<Record<BulkVendorId, KeyReport>>>({});
  // Null except while keys are being saved, which also locks both buttons of the paste step.
  const [progress, setProgress] = useState<{ done: number; total: number } | null>(null);
  const [outcome, setOutcome] = useState<Outcome>({ saved: [], failed: [] });

  // Filtering the full list keeps its order, whatever order the vendors were clicked in.
  const chosen = BULK_VENDORS.filter(({ id }) => selected.includes(id));
  // Starts from the chosen vendors, so a report left from one that was deselected later is not
  // saved.
  const valid = chosen.filter(({ id }) => reports[id]?.status === "valid");

  const save = async () => {
    // The content key is asked for last, so nobody is prompted for it when there is nothing to
    // save or a save is already running.
    if (valid.length === 0 || progress || !(await ensureContentKey())) return;
    const result: Outcome = { saved: [], failed: [] };
    for (const [at, vendor] of valid.entries()) {
      // Counts the keys finished before this one: with three keys the text runs from "Saving 0 of
      // 3" to "Saving 2 of 3", and the last step is the change to the outcome.
      setProgress({ done: at, total: valid.length });
      try {
        // Reads the reports as they were when save was called, so typing during the run does not
        // change which keys are stored.
        await saveVendorKey(vendor, reports[vendor.id]?.key ?? "");
        result.saved.push(vendor.id);
      } catch (failure) {
        // A failure is noted and the loop goes on, so one vendor's error does not hold back the
        // keys after it.
        result.failed.push({
          vendor: vendor.id,
          message: failureText(failure, "The key could not be saved."),
        });
      }
    }
    setProgress(null);
    // Set together with the step, so the last page never shows an earlier or half-filled outcome.
    setOutcome(result);
    setStep(2);
  };

  return (
    <div className="page bulk">
      <header className="page-head">
        <nav className="note" aria-label="Breadcrumb">
          <Link to={VENDORS_PAGE}>Vendors</Link> / Bulk setup
        </nav>
        <h1 className="title">Set up multiple API keys</h1>
        <p className="lead">Add your own API keys for any vendors you already pay for.</p>
      </header>
      <ol className="stepper">
        {STEPS.map((name, at) => (
          <li
            key={name}
            className={cx(at < step && "is-done")}
            aria-current={at === step ? "step" : undefined}
          >
            {name}
          </li>
        ))}
      </ol>
      {step === 0 && <SelectStep selected={selected} onSelect={setSelected} onNext={() => setStep(1)} />}
      {step === 1 && (
        <>
          <p>Paste your API keys. Each key is validated and encrypted in your browser before saving.</p>
          {chosen.map((vendor) => (
            <Fragment key={vendor.id}>
              <VendorKeyField
                vendor={vendor}
                onReport={(report) => setReports((current) => ({ ...current, [vendor.id]: report }))}
              />
              {reports[vendor.id]?.reason && <p className="note">{reports[vendor.id]?.reason}</p>}
            </Fragment>
          ))}
          {progress && (
            <div role="status">
              <p className="note">
                Saving {progress.done} of {progress.total}…
              </p>
              <progress aria-label="Saving keys" value={progress.done} max={progress.total} />
            </div>
          )}
          <div className="bulk__buttons">
            <Button disabled={progress !== null} onClick={() => setStep(0)}>
              ← Back
            </Button>
            <Button variant="primary" disabled={valid.length === 0 || progress !== null} onClick={save}>
              {valid.length === 0 ? "Save all" : `Save ${valid.length} ${keys(valid.length)}`}
            </Button>
          </div>
        </>
      )}
      {step === 2 && <DoneStep {...outcome} />}
      {vaultDialogs}
    </div>
  );
}

/**
 * Holds no state of its own: the selection belongs to the page and is still there after "Back"
 * from the paste step.
 */
function SelectStep({
  selected,
  onSelect,
  onNext,
}: {
  selected: readonly BulkVendorId[];
  onSelect(selected: readonly BulkVendorId[]): void;
  onNext(): void;
}) {
  // Builds a new list instead of changing the readonly one. With A and B selected, clicking A
  // leaves B, and clicking it again gives B, A; the page restores the order when it filters.
  const toggle = (id: BulkVendorId) =>
    onSelect(selected.includes(id) ? selected.filter((other) => other !== id) : [...selected, id]);
  return (
    <>
      <p>Which vendors do you want to configure?</p>
      <div className="chips">
        {BULK_VENDORS.map(({ id, label }) => (
          <button
            key={id}
            className="chip"
            type="button"
            aria-pressed={selected.includes(id)}
            onClick={() => toggle(id)}
          >
            {label}
            {selected.includes(id) && <span aria-hidden="true"> ✓</span>}
          </button>
        ))}
      </div>
      <div className="bulk__buttons">
        <Button variant="primary" disabled={selected.length === 0} onClick={onNext}>
          Continue ({selected.length} selected)
        </Button>
      </div>
    </>
  );
}

/**
 * Shows either list only if it has entries. With two keys saved and one failed, both lines appear,
 * and a single failure is enough to replace the tick with the warning sign.
 */
function DoneStep({ saved, failed }: Outcome) {
  return (
    <div className="stack" role="status">
      <h2 className="named">
        <span aria-hidden="true">{failed.length === 0 ? "✓" : "\u26A0\uFE0F"}</span>{" "}
        {failed.length === 0 ? "Keys saved" : "Mostly done"}
      </h2>
      {saved.length > 0 && (
        <p>
          Saved {saved.length} {keys(saved.length)}: {saved.map(vendorLabel).join(", ")}
        </p>
      )}
      {failed.length > 0 && (
        <p>
          {failed.length} failed: {failed.map(({ vendor }) => vendorLabel(vendor)).join(", ")}
        </p>
      )}
      <p>
        <Link to={VENDORS_PAGE}>View all vendors →</Link>
      </p>
    </div>
  );
}
