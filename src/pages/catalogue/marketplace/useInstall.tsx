/** Installs an item: asks for the words of its blanks and before an edited copy is replaced, and puts a theme on. */
import { type ReactNode, useState } from "react";
import type { Installation, TemplateItem } from "#common/api/marketplace.ts";
import { labelOfBlank } from "#common/catalogue/blanks.ts";
import { textList } from "#common/normalise.ts";
import { TextField, useAction, useConfirmDialog } from "#ui/index.ts";
import { ApiError } from "../../../lib/api/errors.ts";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { useInstalledTheme } from "../../../theme/index.ts";
import { installItem } from "./api.ts";
import { DrawerSection } from "./DrawerSection.tsx";

/**
 * Stands outside the hook, so that each render hands `useFormDraft` the same object.
 */
const NO_ANSWERS: Record<string, string> = {};
/**
 * Follows the service's own sentence about the copy in the confirmation.
 */
const REPLACE_HINT = "To keep it, copy it in the artifact editor first.";

export interface InstallState {
  readonly busy: boolean;
  readonly error: string;
  /** The fields for what the service has asked for. */
  readonly fields: ReactNode;
  /**
   * The element of the confirmation dialog. The caller has to render it, since `install` waits for
   * its answer.
   */
  readonly question: ReactNode;
  install(): void;
}

/**
 * Installing may take several rounds: the service can ask for blanks, which end the round and show
 * fields, or for leave to replace a copy, which is asked within it.
 */
export function useInstall(
  item: TemplateItem,
  onInstalled: (item: TemplateItem, reply: Installation) => void,
): InstallState {
  const { busy, error, run } = useAction();
  const [confirm, question] = useConfirmDialog();
  // The key holds the item's slug, so each item keeps answers of its own.
  const [answers, changeAnswers, removeSent] = useFormDraft(`marketplace-blanks:${item.slug}`, NO_ANSWERS);
  // Answers restored from a draft bring their fields back at once, before the service has asked
  // again. The initialiser runs on the first render alone.
  const [blanks, setBlanks] = useState(() => Object.keys(answers));
  const wearTheme = useInstalledTheme();

  // `replaces` becomes true just after a yes to the question below.
  async function install(replaces = false): Promise<void> {
    try {
      const reply = await installItem(item, { replaces, answers });
      // Reached after a successful reply, so a refused or failed request leaves the draft in
      // place.
      removeSent(answers);
      onInstalled(item, reply);
      if (reply.theme) wearTheme(reply.theme);
    } catch (failure) {
      if (!(failure instanceof ApiError)) throw failure;
      // Open blanks count as a normal end, not an error: the fields appear, and the next `install`
      // sends what was typed.
      if (failure.code === "blanks_open") return setBlanks(textList(failure.body.blanks, 50, 50));
      if (failure.code !== "copy_edited") throw failure;
      const message = `${failure.body.replaced} ${REPLACE_HINT}`;
      // A no ends quietly. A yes calls the whole function again, so blanks asked for in the second
      // round are handled too.
      if (await confirm({ title: "Replace your copy?", message, confirmLabel: "Replace" }))
        await install(true);
    }
  }

  return {
    busy,
    error,
    question,
    // Drops whatever arguments a caller passes, so a click event can't end up as `replaces`.
    install: () => void run(() => install()),
    fields: blanks.length > 0 && (
      <DrawerSection title="Fill in">
        <div className="stack">
          {blanks.map((name, at) => (
            <TextField
              key={name}
              label={labelOfBlank(name)}
              autoFocus={at === 0}
              maxLength={500}
              value={answers[name] ?? ""}
              onChange={({ target }) => changeAnswers({ [name]: target.value })}
            />
          ))}
        </div>
      </DrawerSection>
    ),
  };
}
