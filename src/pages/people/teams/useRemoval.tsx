/** "Remove" buttons that ask first. `notices` holds their question and their failure. */
import { useState } from "react";
import { ErrorBanner, useConfirmDialog } from "#ui/index.ts";
import { ActionButton } from "../parts/ActionButton.tsx";

export function useRemoval(title: string, fallback: string) {
  const [confirm, question] = useConfirmDialog();
  const [error, setError] = useState("");
  return {
    notices: (
      <>
        {error && <ErrorBanner role="alert">{error}</ErrorBanner>}
        {question}
      </>
    ),
    renderButton: (message: string, remove: () => Promise<unknown>) => (
      <ActionButton
        variant="quiet"
        confirm={() => confirm({ title, message, confirmLabel: "Remove" })}
        action={remove}
        onError={setError}
        fallback={fallback}
      >
        Remove
      </ActionButton>
    ),
  };
}
