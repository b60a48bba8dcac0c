/**
 * A form over a stored record. Its changes are a draft until they are saved, a save sends only what was changed, and when
 * another page or device has changed the same field meanwhile, the user chooses.
 */
import { useState } from "react";
import { useStore } from "zustand";
import type { Conflict } from "#common/mergeChanges.ts";
import { isRecord } from "#common/normalise.ts";
import { type Save, useSave } from "#ui/index.ts";
import { ApiError } from "../api/errors.ts";
import { draftStore, keepDraft, readDraft } from "./draftStore.ts";

type Fields = Record<string, unknown>;

interface Changes {
  /** The changed fields, whole. */
  next: Fields;
  /** The same fields as they were when their change began. */
  base: Fields;
}

export interface SaveConflict {
  conflicts: readonly Conflict[];
  keepMine(): unknown;
  takeTheirs(): unknown;
}

export interface RecordForm<T> {
  /** The record with the user's changes. */
  values: T;
  /** Name only what the user changed: in a field that is an object, spread `values` and not its defaults. */
  change(fields: Partial<T>): void;
  hasChanges: boolean;
  discard(): void;
  /** For `SaveButton`, which says when something is not saved. */
  save: Save & { isUnsaved: boolean };
  submit(fallback?: string): Promise<boolean>;
  /** For `SaveConflictNotice`. */
  conflict: SaveConflict | undefined;
}

const pickFields = (record: Fields, names: object): Fields =>
  Object.fromEntries(Object.keys(names).map((name) => [name, record[name]]));

function setDeep(record: Fields, [key = "", ...rest]: readonly string[], value: unknown): Fields {
  const inner = record[key];
  return { ...record, [key]: rest.length > 0 ? setDeep(isRecord(inner) ? inner : {}, rest, value) : value };
}

/** What the user typed while a save was under way. It builds on what that save has stored. */
function changesSince(sent: Changes | undefined, now: Changes | undefined): Changes | undefined {
  if (!now || now === sent) return undefined;
  const newer = Object.entries(now.next).filter(([field, value]) => value !== sent?.next[field]);
  if (newer.length === 0) return undefined;
  const next = Object.fromEntries(newer);
  return { next, base: pickFields({ ...now.base, ...sent?.next }, next) };
}

export interface SaveRefusal {
  conflicts: Conflict[];
  stored: Fields;
}
/** What a save was refused with because the same field was changed elsewhere. */
export const readRefusal = (failure: unknown): SaveRefusal | undefined =>
  failure instanceof ApiError && failure.code === "changed_elsewhere"
    ? (failure.body as unknown as SaveRefusal)
    : undefined;

/** `name` is the draft's. `send` gets the changed fields, with `base` beside them. */
export function useRecordForm<T extends object>(
  name: string,
  stored: T,
  send: (change: Partial<T> & { base: Fields }) => Promise<unknown>,
  savedMs?: number,
): RecordForm<T> {
  const changes = useStore(draftStore, ({ byName }) => byName.get(name)?.value) as Changes | undefined;
  /** What was changed since the page was last drawn counts too. */
  const readChanges = () => readDraft(name) as Changes | undefined;
  const [refusal, setRefusal] = useState<SaveRefusal>();
  // What this form has saved, until the page loads the record anew.
  const [saved, setSaved] = useState<{ over: T; fields: Fields }>({ over: stored, fields: {} });
  const save = useSave(savedMs, (failure) => (readRefusal(failure) ? "" : (failure as Error).message));
  const latest: Fields = { ...stored, ...(saved.over === stored && saved.fields) };
  /** A change that was taken back by hand is still a draft, but leaves nothing to save. */
  const isUnsaved =
    changes !== undefined &&
    JSON.stringify(changes.next) !== JSON.stringify(pickFields(latest, changes.next));

  const sendChanges = async ({ next, base }: Changes) => {
    const sent = readChanges();
    try {
      await send({ ...next, base } as Partial<T> & { base: Fields });
    } catch (failure) {
      const refused = readRefusal(failure);
      // It may name fields that were not changed here. As a base they would undo what was saved elsewhere.
      setRefusal(refused && { ...refused, stored: pickFields(refused.stored, next) });
      throw failure;
    }
    setRefusal(undefined);
    setSaved({ over: stored, fields: { ...(saved.over === stored && saved.fields), ...next } });
    keepDraft(name, changesSince(sent, readChanges()));
  };
  const submit = (fallback?: string, wanted: Changes = readChanges() ?? { next: {}, base: {} }) =>
    save.run(() => sendChanges(wanted), fallback);

  return {
    values: { ...latest, ...changes?.next } as T,
    change(fields) {
      save.clearSaved();
      const earlier = readChanges();
      const next = { ...earlier?.next, ...fields };
      keepDraft(name, { next, base: { ...pickFields(latest, next), ...earlier?.base } });
    },
    hasChanges: changes !== undefined,
    discard() {
      setRefusal(undefined);
      keepDraft(name, undefined);
    },
    save: { ...save, isUnsaved },
    submit,
    conflict: refusal &&
      changes && {
        conflicts: refusal.conflicts,
        keepMine: () => submit(undefined, { next: changes.next, base: refusal.stored }),
        takeTheirs() {
          const next = refusal.conflicts.reduce(
            (record, { path, theirs }) => setDeep(record, path, theirs),
            changes.next,
          );
          return submit(undefined, { next, base: refusal.stored });
        },
      },
  };
}
