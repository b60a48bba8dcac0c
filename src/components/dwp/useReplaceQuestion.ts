/** Saves a document, and asks before it takes the place of a stored one that the user did not open. */
import type { ReactNode } from "react";
import { errorText, useConfirmDialog } from "#ui/index.ts";
import { failureCode } from "../../lib/api/errors.ts";

/** `save` first gets false, and true after a "Replace". It answers undefined when the user keeps the stored one. */
type SaveOrAsk = <T>(save: (replaces: boolean) => Promise<T>) => Promise<T | undefined>;

export function useReplaceQuestion(what = "artifact"): readonly [SaveOrAsk, ReactNode] {
  const [confirm, question] = useConfirmDialog();
  const saveOrAsk: SaveOrAsk = (save) =>
    save(false).catch(async (failure) => {
      if (failureCode(failure) !== "id_taken") throw failure;
      const replaces = await confirm({
        title: `Replace the stored ${what}?`,
        message: `${errorText(failure)} To keep both, give this one another id.`,
        confirmLabel: "Replace",
      });
      return replaces ? save(true) : undefined;
    });
  return [saveOrAsk, question];
}
