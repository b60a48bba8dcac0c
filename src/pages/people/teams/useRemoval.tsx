/** Buttons that ask first, and then remove somebody or something. `notices` holds their question and their failure. */
import { type ReactNode, useState } from "react";
import { announce, ErrorBanner, useConfirmDialog } from "#ui/index.ts";
import { ActionButton } from "../parts/ActionButton.tsx";

/**
 * The caller has to place `notices` as well as the button, or neither the question nor a failure
 * has a place to show.
 */
export function useRemoval(title: string, fallback: string, label = "Remove") {
  const [confirm, question] = useConfirmDialog();
  const [error, setError] = useState("");
  return {
    notices: (
      <>
        {error && <ErrorBanner role="alert">{error}</ErrorBanner>}
        {question}
      </>
    ),
    // The title serves twice: "Remove member?" is the question, and without its question mark it
    // is announced as "Done: Remove member". A rejected removal skips the announcement.
    renderButton: (message: ReactNode, remove: () => Promise<unknown>) => (
      <ActionButton
        variant="quiet"
        confirm={() => confirm({ title, message, confirmLabel: label })}
        action={() => remove().then(() => announce(`Done: ${title.replace("?", "")}`))}
        onError={setError}
        fallback={fallback}
      >
        {label}
      </ActionButton>
    ),
  };
}
