/** The ticked rows of a list, by id. */
import { useState } from "react";

export function useSelection() {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  return {
    ids,
    replace: (next: readonly string[]) => setIds(new Set(next)),
    /** Ticks or unticks these and leaves the others. */
    mark: (changed: readonly string[], selected: boolean) =>
      setIds((before) => {
        const next = new Set(before);
        for (const id of changed) selected ? next.add(id) : next.delete(id);
        return next;
      }),
  };
}
