/** Leads back to a field once its answer has come. */

/** Where somebody writes or chooses. */
const IN_USE =
  'input, textarea, select, [role="textbox"], [role$="dialog"], [role="menu"], [aria-expanded="true"]';

/**
 * Whoever writes elsewhere by now stays there: the rest of their words would land in this field, and their Enter would
 * send them.
 */
export function focusAfterWait(field: HTMLElement | null): void {
  const elsewhere = document.activeElement?.closest(IN_USE);
  if (!elsewhere || elsewhere.contains(field)) field?.focus();
}
