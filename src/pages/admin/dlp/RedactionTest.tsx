/** Tries the saved profile on a sample text. */
import { useState } from "react";
import type { DlpPreview } from "#common/api/admin/dlp.ts";
import { pluralize } from "#common/text.ts";
import { AlertLine, Badge, Button, useAction } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";
import { previewRedaction } from "../api.ts";

/**
 * The sample goes to the service, and the reply is shown as the redacted text with a count for
 * each label. Only the text is sent, so changes to the profile that are not yet saved have no
 * effect on the result. The status role lets screen readers announce the result when it appears.
 */
function Preview({ preview: { text, total, redactions } }: { preview: DlpPreview }) {
  return (
    <div className="stack" role="status">
      <p className="report-excerpt">{text}</p>
      <p className="row">
        <span>{total > 0 ? `${pluralize(total, "item")} redacted:` : "No sensitive data detected."}</span>
        {redactions.map(({ label, count }) => (
          <Badge key={label}>{`${label} ×${count}`}</Badge>
        ))}
      </p>
    </div>
  );
}

export function RedactionTest() {
  const [sample, setSample] = useState("");
  // Editing the sample does not clear this, so the result shown belongs to the text of the last
  // run.
  const [preview, setPreview] = useState<DlpPreview>();
  const test = useAction();

  async function runTest() {
    // The old result goes first. If the request fails, the error then stands alone and not beside
    // a result from an earlier text.
    setPreview(undefined);
    setPreview(await previewRedaction(sample));
  }

  return (
    <ReportSection
      title="Test redaction"
      note="Paste sample text to preview what will be redacted with your saved settings. Nothing is stored."
    >
      <textarea
        className="input"
        rows={4}
        aria-label="Sample text"
        placeholder="Paste text here to test redaction..."
        value={sample}
        onChange={(event) => setSample(event.target.value)}
      />
      <div className="row">
        <Button
          disabled={!sample.trim()}
          busy={test.busy && "Testing..."}
          onClick={() => test.run(runTest, "Preview failed.")}
        >
          Test redaction
        </Button>
      </div>
      {test.error && <AlertLine>{test.error}</AlertLine>}
      {preview && <Preview preview={preview} />}
    </ReportSection>
  );
}
