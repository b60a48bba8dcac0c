/** The self-test, the envelope inspector and the error catalogue. All of it runs in the browser. */
import { type ReactNode, useState } from "react";
import { Badge, Button, Tabs } from "#ui/index.ts";
import { SettingsCard, SettingsRow } from "../../parts/index.ts";
import { detectEnvelope } from "./detectEnvelope.ts";
import { WEB_ERROR_CATALOG } from "./errorCatalog.ts";
import { runSelfTest } from "./selfTest.ts";
import "./diagnostics.css";

/**
 * Offers three diagnostic panels behind tabs. PANELS drives both the tab strip and the panel
 * bodies, and all three bodies are mounted from the start, so the self-test and the inspection of
 * this sample run when the section opens, whichever tab is shown. SelfTest and EnvelopeInspector
 * each keep their own result and renew it at the press of a button. The catalogue has no state and
 * lists fixed entries.
 */
const SAMPLE_ENVELOPE = JSON.stringify(
  {
    tesk: "0.6.0",
    id: "conv-sample-01",
    tool: "corvane-web",
    created_at: "2026-10-23T12:00:00Z",
    messages: [{ role: "user", content: "Inspect Tesk envelope conformance" }],
  },
  null,
  2,
);

/**
 * Taken once when the module loads; the list and the count in its tab label both use this array,
 * so they agree.
 */
const ERRORS = Object.values(WEB_ERROR_CATALOG);

const ScrollBox = ({ label, children }: { label: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, by keyboard too
  <section className="stack diagnostics__output" aria-label={label} tabIndex={0}>
    {children}
  </section>
);

function SelfTest() {
  // The function form makes React run the test once, on mounting. Passing runSelfTest() itself
  // would repeat the whole test at every render and throw the result away.
  const [report, setReport] = useState(() => runSelfTest());
  // The report is replaced as a whole on a re-run, so status, time and checks belong to the same
  // run. The check names serve as React keys and have to be unique.
  return (
    <div className="stack">
      <SettingsRow label={`Status: ${report.healthy ? "PASS" : "FAIL"} (${report.elapsedMs}ms)`}>
        <Button small onClick={() => setReport(runSelfTest())}>
          Re-run Self-Test
        </Button>
      </SettingsRow>
      {report.checks.map(({ name, detail, status }) => (
        <SettingsRow key={name} label={name} hint={detail}>
          <Badge tone={status === "ok" ? "good" : "danger"}>{status.toUpperCase()}</Badge>
        </SettingsRow>
      ))}
    </div>
  );
}

function EnvelopeInspector() {
  const [text, setText] = useState(SAMPLE_ENVELOPE);
  // Kept apart from the text: typing leaves the result alone, and it describes the last inspected
  // text until the button is pressed. Both states start from the same sample, so they match at
  // first.
  const [inspection, setInspection] = useState(() => detectEnvelope(SAMPLE_ENVELOPE));
  return (
    <div className="stack">
      <textarea
        className="input input--code"
        aria-label="Envelope"
        rows={5}
        spellCheck={false}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div className="row">
        <Button onClick={() => setInspection(detectEnvelope(text))}>Inspect Envelope</Button>
        <p role="status">
          Protocol: {inspection.protocol} — {inspection.valid ? "VALID" : "INVALID"}
        </p>
      </div>
      <ScrollBox label="Inspection">
        <pre className="settings-code">{JSON.stringify(inspection, null, 2)}</pre>
      </ScrollBox>
    </div>
  );
}

function ErrorCatalog() {
  // The entries' `code` is the React key here, so two entries with the same code would clash.
  return (
    <ScrollBox label="Error catalog">
      {ERRORS.map(({ code, catalogCode, level, category, title, message, hint }) => (
        <div key={code}>
          <p className="settings-row">
            <strong className="settings-code">
              {code} ({catalogCode})
            </strong>
            <span className="note">{`${level} / ${category}`.toUpperCase()}</span>
          </p>
          <p>{title}</p>
          <p className="note">{message}</p>
          <p className="note">
            <i>Hint: {hint}</i>
          </p>
        </div>
      ))}
    </ScrollBox>
  );
}

/**
 * Defined outside the component so that the panel types stay the same between renders; a component
 * created during a render would be mounted anew and lose its state. The capital in `Panel` lets
 * JSX treat it as a component and not as an HTML tag.
 */
const PANELS = [
  { value: "self-test", label: "Self-Test", Panel: SelfTest },
  { value: "inspector", label: "Envelope Inspector", Panel: EnvelopeInspector },
  { value: "catalog", label: `Error Catalog (${ERRORS.length})`, Panel: ErrorCatalog },
];

export function ProtocolDiagnosticsSection() {
  // Has to equal the `value` of one entry in PANELS. With any other text all the panels would be
  // hidden.
  const [shown, setShown] = useState("self-test");
  return (
    <SettingsCard
      title="Protocol & System Diagnostics Inspector"
      hint="Interactive Tesk / Brel / DWP envelope inspector, conformance self-test, and structured error catalog."
    >
      <Tabs
        className="tabs settings-tabs"
        label="Diagnostics"
        value={shown}
        options={PANELS}
        onPick={setShown}
      />
      {/* Hidden, not removed: what was typed outlasts a look at another tab. */}
      {PANELS.map(({ value, label, Panel }) => (
        <div key={value} role="tabpanel" aria-label={label} hidden={value !== shown}>
          <Panel />
        </div>
      ))}
    </SettingsCard>
  );
}
