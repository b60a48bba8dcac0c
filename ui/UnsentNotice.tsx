/** What somebody had typed when it could no longer be sent: the text stays on the page, to be copied. */
import { Button } from "./Button.tsx";
import { CopyButton } from "./CopyButton.tsx";
import { Notice } from "./Notice.tsx";
import "./unsentNotice.css";

export interface UnsentNoticeProps {
  /** Why it was not sent, as a sentence. */
  reason: string;
  text: string;
  onDiscard(): void;
}

export function UnsentNotice({ reason, text, onDiscard }: UnsentNoticeProps) {
  return (
    <Notice
      kind="warning"
      // The text itself may take minutes to read out.
      title={<span role="status">{reason} Copy what you want to keep.</span>}
      action={
        <span className="row">
          <CopyButton text={text} aria-description={text.slice(0, 60)} />
          <Button small variant="quiet" aria-description={text.slice(0, 60)} onClick={onDiscard}>
            Discard
          </Button>
        </span>
      }
    >
      <p className="unsent-text" dir="auto">
        {text}
      </p>
    </Notice>
  );
}
