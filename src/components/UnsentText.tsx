/** What somebody had typed when they lost the right to send it: the text stays on the page, to be copied. */
import { useStore } from "zustand";
import { isRecord } from "#common/normalise.ts";
import { UnsentNotice } from "#ui/index.ts";
import { draftStore, keepDraft } from "../lib/drafts/draftStore.ts";

/** What forms keep beside the words that were typed. */
const NO_WORDS = new Set(["rowId", "key", "base", "type", "kind", "provider"]);

/** Of a text, a form's fields or a task's edits. */
function listTexts(draft: unknown): string[] {
  if (typeof draft === "string") return draft.trim() === "" ? [] : [draft];
  if (Array.isArray(draft)) return draft.flatMap(listTexts);
  if (!isRecord(draft)) return [];
  return Object.entries(draft).flatMap(([name, value]) => (NO_WORDS.has(name) ? [] : listTexts(value)));
}

/** `draft` is the name of the one that the form keeps. With the right, the form itself shows it again. */
export function UnsentText({
  draft,
  reason = "Not sent: you may only read here now.",
}: {
  draft: string;
  reason?: string;
}) {
  const text = listTexts(useStore(draftStore, ({ byName }) => byName.get(draft)?.value)).join("\n");
  if (text === "") return null;
  return <UnsentNotice reason={reason} text={text} onDiscard={() => keepDraft(draft, undefined)} />;
}

/** Whatever was typed for a record that is closed to the user now. `isLost` picks the drafts by name. */
export function UnsentTexts({ isLost }: { isLost(name: string): boolean }) {
  const drafts = useStore(draftStore, ({ byName }) => byName);
  return [...drafts.keys()]
    .filter(isLost)
    .map((name) => <UnsentText key={name} draft={name} reason="This was not saved." />);
}
