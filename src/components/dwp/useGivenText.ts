/** Puts a file's or a template's text into an editor, and asks before it takes the place of what the user typed there. */
import { type ReactNode, useState } from "react";
import { useConfirmDialog } from "#ui/index.ts";

const REPLACING = {
  title: "Replace what is in the editor?",
  message: "What you typed there is not imported yet.",
  confirmLabel: "Replace",
};

export function useGivenText(
  text: string,
  setText: (text: string) => void,
): readonly [give: (text: string) => Promise<void>, question: ReactNode] {
  const [given, setGiven] = useState("");
  const [confirm, question] = useConfirmDialog();
  async function give(next: string): Promise<void> {
    const isTyped = text.trim() !== "" && text !== given && text !== next;
    if (isTyped && !(await confirm(REPLACING))) return;
    setGiven(next);
    setText(next);
  }
  return [give, question];
}
