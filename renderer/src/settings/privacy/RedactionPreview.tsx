/** Shows what redaction would hide in a text of the user's own, without sending it to a model. */
import { type FormEvent, useState } from "react";
import { AlertLine, Badge, Button, CardHeader, TextAreaField, useAction } from "#ui/index.ts";
import { privacyBridge, type Result } from "../../lib/bridge/index.ts";
import { formatCount } from "../../lib/format.ts";

/**
 * Serves as both the textarea's maxLength and the right-hand number of the counter, so the limit
 * shown and the limit enforced cannot drift apart. The counter's left side is sample.length, which
 * counts UTF-16 units: an emoji outside the basic plane counts as two.
 */
const LONGEST_SAMPLE = 10_000;
/**
 * Cuts only the list of labels. With 12 findings the first 8 labels appear, while the count above
 * them still comes from patternsFired. Labels are not merged, so two findings of one kind print
 * the same label twice.
 */
const SHOWN_FINDINGS = 8;

interface PreviewInput {
  /**
   * Held by the parent, with undefined meaning that there is nothing to show. The sample text
   * itself lives in this component and is lost when it unmounts.
   */
  result: Result<"privacy.preview"> | undefined;
  onResult(result: Result<"privacy.preview"> | undefined): void;
}

export function RedactionPreview({ result, onResult }: PreviewInput) {
  const [sample, setSample] = useState("");
  const { busy, error, run } = useAction();

  const show = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    // The old answer goes before the new request starts. Otherwise the redaction of an earlier
    // text would stand under the new one while it is checked, or beside the error if the check
    // fails.
    onResult(undefined);
    // Sends the sample as it was at submit, so typing during the request does not alter what is
    // checked. A rejected call never reaches onResult, so the result stays undefined and only the
    // error is shown.
    void run(async () => onResult(await privacyBridge.preview(sample)));
  };

  return (
    <form className="privacy-preview" onSubmit={show}>
      <CardHeader title="See what gets hidden" actions={<Badge>Nothing is sent to a model</Badge>} />
      {error && <AlertLine>{error}</AlertLine>}
      <TextAreaField
        label="Sample text"
        face="hand"
        rows={3}
        maxLength={LONGEST_SAMPLE}
        placeholder="Paste a prompt containing sample names, emails, credentials, or account numbers…"
        value={sample}
        onChange={(event) => setSample(event.target.value)}
      />
      <div className="privacy-preview__go">
        <span className="note">
          {formatCount(sample.length)} / {formatCount(LONGEST_SAMPLE)}
        </span>
        <Button type="submit" busy={busy && "Checking…"} disabled={!sample.trim()}>
          Show what is hidden
        </Button>
      </div>
      {result && (
        <div className="privacy-preview__seen" role="status">
          <div>
            <p className="note">What the model would see</p>
            <pre dir="auto">{result.redactedText}</pre>
          </div>
          <div className="note">
            <p>
              <strong>{result.patternsFired}</strong>{" "}
              {result.patternsFired === 1 ? "replacement" : "replacements"}
            </p>
            <p>
              {result.mode} · {result.latencyMs}ms
            </p>
            <p>
              {result.findings
                .slice(0, SHOWN_FINDINGS)
                .map(({ label }) => label)
                .join(", ")}
            </p>
          </div>
        </div>
      )}
    </form>
  );
}
