/** Asks before the user leaves unsaved changes behind, inside the app and when the tab closes. */
import { useEffect } from "react";
import { useBlocker } from "react-router";
import { useStore } from "zustand";
import { ConfirmDialog } from "#ui/index.ts";
import { unsavedStore } from "../lib/drafts/unsaved.ts";

/**
 * Kept outside the component so that adding and removing name the same function.
 */
const askBeforeLeaving = (event: Event) => event.preventDefault();

export function LeaveGuard() {
  const unsaved = useStore(unsavedStore);
  // Reads the store at the moment of the navigation, since the value of the last render would
  // still hold changes that the same click has just released. A step that changes only the query
  // or the hash passes without a question.
  const blocker = useBlocker(
    ({ currentLocation, nextLocation }) =>
      unsavedStore.getState().size > 0 && currentLocation.pathname !== nextLocation.pathname,
  );

  const hasUnsaved = unsaved.size > 0;
  // Depends on the boolean, so a second unsaved entry does not register the listener again.
  useEffect(() => {
    if (!hasUnsaved) return;
    window.addEventListener("beforeunload", askBeforeLeaving);
    return () => window.removeEventListener("beforeunload", askBeforeLeaving);
  }, [hasUnsaved]);

  if (blocker.state !== "blocked") return null;
  // Equal messages appear once: entries saying "A", "A" and "B" give "A B".
  return (
    <ConfirmDialog
      title="Leave without saving?"
      message={[...new Set(unsaved.values())].join(" ")}
      confirmLabel="Leave"
      cancelLabel="Stay"
      onConfirm={() => blocker.proceed()}
      onCancel={() => blocker.reset()}
    />
  );
}
