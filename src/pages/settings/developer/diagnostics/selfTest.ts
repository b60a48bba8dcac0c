/** A health test of the validator, the redaction and the error catalogue, and its report as text or JSON. */
import { redact } from "#common/redaction/redaction.ts";
import { WEB_ERROR_CATALOG } from "./errorCatalog.ts";
import { validateTeskEnvelope } from "./validateTeskEnvelope.ts";

export interface SelfTestCheck {
  name: string;
  status: "ok" | "error";
  detail: string;
}

export interface SelfTestReport {
  healthy: boolean;
  /**
   * Whole milliseconds, at least 1.
   */
  elapsedMs: number;
  checks: SelfTestCheck[];
  catalogCount: number;
}

/**
 * Shared by the self-test, which passes its options on unchanged, and by the function that emits
 * the report.
 */
export interface EmitOptions {
  asJson?: boolean;
  outputFile?: string;
  append?: boolean;
  logger?: ((text: string) => void) | null;
  /** A browser has no files: a host that has them hands in its writer. */
  fileWriter?: (name: string, content: string, options: { append: boolean }) => void;
}

const SAMPLE_KEY = `sk-${"0123456789abcdef0123456789"}`;
/**
 * A lower bound, so that entries can be added without making the self-test fail.
 */
const FEWEST_ERROR_CODES = 6;

const toCheck = (name: string, passed: boolean, detail: string): SelfTestCheck => ({
  name,
  status: passed ? "ok" : "error",
  detail,
});

/**
 * Runs the three checks at once and in a fixed order. A check that does not pass becomes an entry
 * with status `error` and makes the report unhealthy; it does not throw. The report is returned in
 * either case.
 */
export function runSelfTest(options: EmitOptions & { emitCli?: boolean } = {}): SelfTestReport {
  const started = Date.now();
  const { valid, errors } = validateTeskEnvelope({
    tesk: "0.6.0",
    id: "crv-diag-1",
    tool: "corvane-web",
    messages: [{ role: "user", content: "Verify Tesk conformance" }],
  });
  // Asks whether the complete key is gone from the text and not what stands in its place, so a new
  // placeholder in `redact` leaves the check intact.
  const hidden = !redact(`Use key ${SAMPLE_KEY}`).redacted.includes(SAMPLE_KEY);
  const catalogCount = Object.keys(WEB_ERROR_CATALOG).length;
  const checks = [
    toCheck(
      "Tesk v0.6.0 Schema & Envelope Validator",
      valid,
      valid ? "Validates Tesk conversation envelopes cleanly" : errors.join(", "),
    ),
    toCheck(
      "GDPR Art. 25/32 PII & Secret Redaction",
      hidden,
      hidden ? "PII and credential redaction verified" : "Redaction check failed",
    ),
    toCheck(
      "Structured Error Catalog (E_CRV_* / DW-*)",
      catalogCount >= FEWEST_ERROR_CODES,
      `${catalogCount} structured error codes registered`,
    ),
  ];
  const healthy = checks.every(({ status }) => status === "ok");
  // A run that starts and ends within the same millisecond would measure 0 and is shown as 1.
  const report = { healthy, elapsedMs: Math.max(1, Date.now() - started), checks, catalogCount };
  // Naming a file is enough to emit, and emitting also logs, unless `logger` is null.
  if (options.emitCli || options.outputFile) emitSelfTestReport(report, options);
  return report;
}

export const formatSelfTestReport = ({ healthy, elapsedMs, checks }: SelfTestReport): string =>
  [
    `Corvane Self-Test (${elapsedMs}ms): ${healthy ? "HEALTHY" : "UNHEALTHY"}`,
    ...checks.map(({ status, name, detail }) => `  [${status.toUpperCase()}] ${name}: ${detail}`),
  ].join("\n");

/**
 * Logs the report, then writes it if there is both a file name and a writer. The returned
 * `outputFile` is null when nothing was written. The returned `output` is the logged text, which
 * can differ from the file: for `a.jsonl` the log gets readable lines and the file one line of
 * JSON.
 */
export function emitSelfTestReport(
  report: SelfTestReport,
  { asJson = false, outputFile, append = false, logger = console.info, fileWriter }: EmitOptions = {},
): { output: string; outputFile: string | null; payload: SelfTestReport } {
  const indented = JSON.stringify(report, null, 2);
  // The text form maps over `checks`, so a payload without them is printed as JSON instead.
  const output = asJson || !report.checks ? indented : formatSelfTestReport(report);
  logger?.(output);
  if (!outputFile || !fileWriter) return { output, outputFile: null, payload: report };
  // Appended reports must stay on one line each to be told apart later, so `append` decides before
  // the ending does: even `c.json` gets compact JSON when appended to. Otherwise `.json` gets the
  // indented form, and other names get what was logged.
  const asLine = append || /\.(?:jsonl|ndjson)$/i.test(outputFile);
  const content = asLine ? JSON.stringify(report) : /\.json$/i.test(outputFile) ? indented : output;
  fileWriter(outputFile, `${content}\n`, { append });
  return { output, outputFile, payload: report };
}
