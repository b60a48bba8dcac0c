/** The failure of an action, as an alert beside its control. Nothing without a text. */
import { Notice } from "#ui/index.ts";

export function ErrorLine({ text }: { text: string }) {
  if (!text) return null;
  return (
    <Notice kind="error" role="alert">
      {text}
    </Notice>
  );
}
