/**
 * Saves that lose nothing: a page sends the fields that its user changed, and in `base` what stood there when the page
 * loaded them. Changes that another page or device has saved meanwhile stay.
 */
import { type Conflict, mergeChanges } from "#common/mergeChanges.ts";
import { refuse } from "../errors.ts";

interface Save {
  base?: object | undefined;
}

const refuseChange = (conflicts: readonly Conflict[], stored: object) =>
  refuse(409, "changed_elsewhere", "This was changed elsewhere since you opened it.", { conflicts, stored });

/**
 * The named fields as they are to be stored. A save without `base` replaces them. When both changed the same field, the
 * refusal carries both values, and the user chooses.
 */
export function mergeSaved<T extends Save>(current: object, { base, ...next }: T): Omit<T, "base"> {
  if (!base) return next;
  const { merged, conflicts } = mergeChanges(base, next, current);
  if (conflicts.length === 0) return merged;
  const stored = Object.fromEntries(
    Object.keys(next).map((key) => [key, (current as Save & Record<string, unknown>)[key]]),
  );
  throw refuseChange(conflicts, stored);
}

/** The same for a save that names the whole record, where a missing field is one that was removed. */
export function mergeWholeRecord<T extends Save>(current: object | undefined, save: T): Omit<T, "base"> {
  const { base, ...record } = save;
  if (!base || !current) return record;
  const { merged, conflicts } = mergeChanges({ record: base }, { record }, { record: current });
  if (conflicts.length === 0) return merged.record;
  throw refuseChange(
    conflicts.map(({ path: [, ...path], ...values }) => ({ path, ...values })),
    current,
  );
}
