/** An empty list is news to whom has just searched or filtered it. When its page opens, it is read with the page. */
import { useState } from "react";

const FILTERS = 'input, select, [role="combobox"], [role="radio"], [role="tab"], [aria-pressed]';

/** The role of what stands in place of the list. */
export function useEmptyNews(): "status" | undefined {
  const [isNews] = useState(() => document.activeElement?.matches(FILTERS));
  return isNews ? "status" : undefined;
}
