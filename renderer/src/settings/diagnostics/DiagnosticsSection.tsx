/** The self-test of the window and the errors it may show, explained. */
import { Check, TriangleAlert } from "lucide-react";
import { Badge, Button, SvgIcon, useLoad } from "#ui/index.ts";
import { RENDERER_ERROR_CATALOG, runSelfTest } from "./diagnostics.ts";

/**
 * Runs the self-test when the section appears and again at the button, then draws the verdict and
 * a card for each check. The error catalog below is fixed data, so it is there before the test has
 * answered. Check statuses and catalog levels share the same three words, which is why one table
 * of tones serves both.
 */
const TONES = { ok: "good", warn: "warning", error: "danger" } as const;

/**
 * Until there is a result the verdict reads WARN with 0 actions, so a test still running is not
 * taken for a pass. A warning alone does not change the verdict: with the service ready and no
 * action registry, it says PASS beside a card marked WARN.
 */
export function DiagnosticsSection() {
  // No error is taken from the load, because runSelfTest turns rejected bridge calls into checks
  // that warn or fail.
  const { data: result, reload } = useLoad(runSelfTest);
  return (
    <section className="connections-workspace diagnostics" aria-label="System and protocol diagnostics">
      <header className="diagnostics__head">
        <div>
          <h2 className="title">Diagnostics and Error Catalog</h2>
          <p className="lead">
            Verify the typed desktop bridge, the local service, communication protocols, and structured error
            codes.
          </p>
        </div>
        <p className="diagnostics__metric">
          <strong className="moment">{result?.healthy ? "PASS" : "WARN"}</strong>
          <span className="note">self-test status ({result?.actions ?? 0} actions)</span>
        </p>
      </header>
      <div>
        <Button onClick={() => void reload()}>Run Desktop Self-Test</Button>
      </div>
      {result && (
        <div className="card-grid">
          {result.checks.map((check) => (
            <div key={check.name}>
              <span className="mark" aria-hidden="true">
                <SvgIcon of={check.status === "ok" ? Check : TriangleAlert} small />
              </span>
              <strong>{check.name}</strong>
              <Badge tone={TONES[check.status]}>{check.status.toUpperCase()}</Badge>
              <small>{check.detail}</small>
            </div>
          ))}
        </div>
      )}
      <h3 className="heading">Structured Error Catalog ({RENDERER_ERROR_CATALOG.length})</h3>
      <div className="card-grid diagnostics__catalog">
        {RENDERER_ERROR_CATALOG.map((entry) => (
          <div key={entry.code}>
            <span className="mark" aria-hidden="true">
              <SvgIcon of={TriangleAlert} small />
            </span>
            <strong>
              {entry.code} ({entry.catalogCode})
            </strong>
            <Badge tone={TONES[entry.level]}>{entry.level.toUpperCase()}</Badge>
            <small>
              {entry.title} — {entry.message}
            </small>
            <i>Hint: {entry.hint}</i>
          </div>
        ))}
      </div>
    </section>
  );
}
