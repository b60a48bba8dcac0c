/** The failure of an action, as one line beside the control that started it. */

export function ActionError({ text, prefix = "" }: { text: string | undefined; prefix?: string }) {
  if (!text) return null;
  return (
    <p className="field__error" role="alert">
      {prefix}
      {text}
    </p>
  );
}
