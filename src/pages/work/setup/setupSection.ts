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

/** The rows of an editor, each with a key of its own. */
export function useRows<Row extends object>(blank: Row, initialCount: number) {
  const create = () => ({ ...blank, rowId: randomId() });
  const [rows, setRows] = useState(() => Array.from({ length: initialCount }, create));
  return {
    rows,
    add: () => setRows([...rows, create()]),
    change: (rowId: string, fields: Partial<Row>) =>
      setRows(rows.map((row) => (row.rowId === rowId ? { ...row, ...fields } : row))),
    remove: (rowId: string) => setRows(rows.filter((row) => row.rowId !== rowId)),
    clear: () => setRows([]),
  };
}
