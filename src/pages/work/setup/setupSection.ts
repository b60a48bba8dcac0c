/** What the three sections of the setup page share. */
import { useState } from "react";
import { useAction } from "#ui/index.ts";
import { ApiError } from "../../../lib/api/errors.ts";
import { randomId } from "../../../lib/randomId.ts";
import { workErrorMessage } from "../tasks/workItems.ts";

export interface SetupSectionProps {
  projectId: string;
  onNotice(text: string): void;
}

/** Saves an editor. A refusal's `problems` stand in place of its message. */
export function useEditorSave() {
  const [problems, setProblems] = useState<readonly string[]>([]);
  const { busy, run } = useAction((failure) => {
    const listed = failure instanceof ApiError && failure.body.problems;
    setProblems(Array.isArray(listed) ? listed.map(String) : [workErrorMessage(failure)]);
    return "";
  });
  function save(work: () => Promise<unknown>) {
    setProblems([]);
    return run(work);
  }
  return { busy, problems, save };
}

/** A row of an editor, with a key of its own. */
export type Keyed<Row> = Row & { readonly rowId: string };
export const createRow = <Row extends object>(blank: Row): Keyed<Row> => ({ ...blank, rowId: randomId() });

export const changeRow = <Row extends object>(
  rows: readonly Keyed<Row>[],
  rowId: string,
  fields: Partial<Row>,
): Keyed<Row>[] => rows.map((row) => (row.rowId === rowId ? { ...row, ...fields } : row));

export const removeRow = <Row extends object>(rows: readonly Keyed<Row>[], rowId: string): Keyed<Row>[] =>
  rows.filter((row) => row.rowId !== rowId);
