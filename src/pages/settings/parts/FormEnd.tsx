/** The end of a settings form: what was changed elsewhere meanwhile, why a save has failed, and the button that saves. */
import { SaveButton, type SaveButtonProps } from "#ui/index.ts";
import { SaveConflictNotice } from "../../../components/SaveConflictNotice.tsx";
import type { RecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { ErrorLine } from "./ErrorLine.tsx";

interface Props extends Omit<SaveButtonProps, "form" | "onClick" | "save"> {
  form: Pick<RecordForm<unknown>, "conflict" | "save" | "submit">;
  /** Stands in for a failure that has no text of its own. */
  failure?: string;
}

export function FormEnd({ form, failure, ...button }: Props) {
  return (
    <>
      <SaveConflictNotice conflict={form.conflict} />
      <ErrorLine text={form.save.error} />
      <div>
        <SaveButton {...button} save={form.save} onClick={() => form.submit(failure)} />
      </div>
    </>
  );
}
