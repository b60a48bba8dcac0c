/**
 * The user's unsaved edits of a task. They are a draft, which outlasts leaving the page, and never overwrite what somebody
 * else has changed meanwhile.
 */
import { useStore } from "zustand";
import type { ItemChange, WorkItem } from "#common/api/work/tasks.ts";
import type { Conflict } from "#common/mergeChanges.ts";
import { isRecord } from "#common/normalise.ts";
import { csvToList } from "#common/text.ts";
import { draftStore, keepDraft, readDraft } from "../../../../lib/drafts/draftStore.ts";

/** The service takes a change of these alone, and passes over any other. The board changes the status. */
type Changeable = {
  readonly [Field in Exclude<keyof ItemChange, "revision" | "business_status" | "due_at"> | "due"]: unknown;
};

const fieldsOf = (item: WorkItem) =>
  ({
    title: item.title,
    description: item.description ?? "",
    acceptance_criteria: item.acceptance_criteria ?? "",
    priority: item.priority,
    assignment: { kind: item.assignment?.kind ?? "unassigned", ref: item.assignment?.ref ?? "" },
    labels: item.labels.join(", "),
    /** A day, as a date field has it. */
    due: item.due_at?.slice(0, 10) ?? "",
  }) satisfies Changeable;
type Fields = ReturnType<typeof fieldsOf>;

interface Edit {
  readonly key: keyof Fields;
  readonly value: unknown;
  /** The task as it was when the edit began. */
  readonly base: WorkItem;
}

const isSame = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b);

const describe = (value: unknown) => (isRecord(value) ? value.ref || value.kind : value);

export type ItemDraft = ReturnType<typeof useItemDraft>;

const NO_EDITS: readonly Edit[] = [];

export function useItemDraft(item: WorkItem) {
  const name = `task:${item.id}`;
  const edits =
    useStore(draftStore, ({ byName }) => byName.get(name)?.value as readonly Edit[] | undefined) ?? NO_EDITS;
  const setEdits = (next: readonly Edit[]) => keepDraft(name, next.length > 0 ? next : undefined);
  const stored = fieldsOf(item);
  const fields: Fields = { ...stored, ...Object.fromEntries(edits.map(({ key, value }) => [key, value])) };
  /** Edits of fields that have changed under them. */
  const overtaken = edits.filter(({ key, base }) => !isSame(fieldsOf(base)[key], stored[key]));

  return {
    fields,
    set<Key extends keyof Fields>(key: Key, value: Fields[Key]): void {
      const others = edits.filter((edit) => edit.key !== key);
      const base = edits.find((edit) => edit.key === key)?.base ?? item;
      setEdits(isSame(value, stored[key]) ? others : [...others, { key, value, base }]);
    },
    discard: () => setEdits([]),
    edits,
    /** What was typed since the sent edits stays, and builds on the task as it is stored now. */
    markSaved(sent: readonly Edit[], base: WorkItem): void {
      const now = (readDraft(name) as readonly Edit[] | undefined) ?? NO_EDITS;
      setEdits(now.filter((edit) => !sent.includes(edit)).map((edit) => ({ ...edit, base })));
    },

    conflicts: overtaken.map(
      ({ key, value }): Conflict => ({ path: [key], mine: describe(value), theirs: describe(stored[key]) }),
    ),
    takeTheirs: () => setEdits(edits.filter((edit) => !overtaken.includes(edit))),

    /** Unless it overwrites, an overtaken edit goes with its old revision, which the service refuses. */
    toChange(overwrites: boolean): ItemChange {
      const { due, ...texts } = fields;
      const { kind, ref } = fields.assignment;
      return {
        revision: ((!overwrites && overtaken[0]?.base) || item).revision,
        ...texts,
        // A time of day that the page does not show stays.
        due_at: due === stored.due ? item.due_at : due ? new Date(due).toISOString() : null,
        title: fields.title.trim(),
        assignment: kind === "unassigned" ? { kind } : { kind, ref: ref.trim() },
        labels: fields.labels === stored.labels ? [...item.labels] : csvToList(fields.labels),
      };
    },
  };
}
