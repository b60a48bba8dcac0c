/** Asks for the code of an authenticator app, or for a recovery code. */
import { Button, useAction } from "#ui/index.ts";
import { EntryError, EntryHead, EntryPage } from "../../components/EntryPage.tsx";
import { useSecondFactorCode } from "../../components/useSecondFactorCode.tsx";
import { failureStatus, failureText } from "../../lib/api/errors.ts";
import { onSubmit } from "../../lib/onSubmit.ts";

/**
 * The hook supplies the field, the hint and the other way in, while useAction runs the request. A
 * code goes from the field through submit to verify, which the parent provides and which rejects
 * when the code is refused.
 */
export function SecondFactorScreen({
  verify,
  otherwise,
}: {
  verify(code: string): Promise<void>;
  /** The text of a failure that has none. */
  otherwise: string;
}) {
  // This callback reads `factor`, which is declared further down. That holds because it is meant
  // to run after a failed request, when the render is over; called during the render it would
  // throw.
  const { busy, error, clearError, run } = useAction((failure) => {
    // A 401 counts as a wrong code and empties the field. Other failures keep what was typed, so
    // the same code can be sent again.
    if (failureStatus(failure) !== 401) return failureText(failure, otherwise);
    factor.clear();
    return "Invalid or expired code";
  });
  const factor = useSecondFactorCode(clearError);
  const submit = () => factor.isComplete && run(() => verify(factor.code));

  return (
    <EntryPage branded>
      <EntryHead title="Two-factor authentication">{factor.hint}</EntryHead>
      <form className="entry__form" onSubmit={onSubmit(submit)}>
        {factor.field}
        <EntryError>{error}</EntryError>
        <Button variant="send" type="submit" busy={busy && "Verifying..."} disabled={!factor.isComplete}>
          Verify
        </Button>
      </form>
      <p className="entry__after note">{factor.otherWay}</p>
    </EntryPage>
  );
}
