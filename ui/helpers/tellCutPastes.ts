/**
 * Of a pasted text that is longer than its field allows, the browser leaves out the end without a word. Whoever pasted
 * it is told, in the same way as of a field that is wrongly filled in. Both clients call this once.
 */
import { pluralize } from "#common/text.ts";

const CLEARED_BY = ["keydown", "input", "blur"] as const;

export function tellCutPastes(): void {
  document.addEventListener("paste", ({ target: field, clipboardData }) => {
    if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
    const { maxLength, value, selectionStart, selectionEnd } = field;
    const pasted = clipboardData?.getData("text/plain").replaceAll("\r\n", "\n") ?? "";
    const left = value.length - ((selectionEnd ?? 0) - (selectionStart ?? 0));
    const missing = left + pasted.length - maxLength;
    if (maxLength < 0 || missing <= 0) return;

    // Once the text stands there. A field that is told to be wrong would keep its form from being sent.
    setTimeout(() => {
      field.setCustomValidity(
        `Only ${pluralize(maxLength, "character")} fit here. The last ${missing.toLocaleString()} of what you pasted were left out.`,
      );
      field.reportValidity();
      const clear = () => {
        field.setCustomValidity("");
        for (const event of CLEARED_BY) field.removeEventListener(event, clear);
      };
      for (const event of CLEARED_BY) field.addEventListener(event, clear);
    });
  });
}
