/** The result of validating a document: the line for a valid one or its errors, then its warnings. */
import type { DwpValidationResult } from "#common/api/artifacts.ts";
import "./dwp.css";

export function ValidationNotes({
  result,
  validText,
}: {
  result: DwpValidationResult | undefined;
  validText: string;
}) {
  const findings = result?.injection_findings?.length ?? 0;
  return (
    <div className="dwp-notes" role="status">
      {result?.ok && <p className="dwp-notes__valid">{validText}</p>}
      {result?.errors.map((error) => (
        <p key={error} className="dwp-notes__error">
          • {error}
        </p>
      ))}
      {result?.warnings?.map((warning) => (
        <p key={warning} className="dwp-notes__warning">
          ⚠ {warning}
        </p>
      ))}
      {findings > 0 && <p className="dwp-notes__warning">Injection scan: {findings} finding(s).</p>}
    </div>
  );
}
