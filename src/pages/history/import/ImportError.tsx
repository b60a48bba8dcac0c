/** Why a file could not be imported. A command inside the sentence is set as code. */
import { AlertLine } from "#ui/index.ts";

export function ImportError({ text, onRetry }: { text: string; onRetry(): void }) {
  const [sentence, command] = text.split("`");
  return (
    <AlertLine onRetry={onRetry}>
      {sentence}
      {command && <code className="import-command">{command}</code>}
    </AlertLine>
  );
}
