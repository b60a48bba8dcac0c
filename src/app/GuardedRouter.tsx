/**
 * The router, which asks before the user leaves unsaved changes behind: inside the app and when the tab closes. The
 * library's own question needs its large router for data, a tenth of the first page's code.
 */
import { type ReactNode, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import {
  UNSAFE_createBrowserHistory as createBrowserHistory,
  unstable_HistoryRouter as HistoryRouter,
  parsePath,
  type To,
} from "react-router";
import { useStore } from "zustand";
import { ConfirmDialog } from "#ui/index.ts";
import { unsavedStore } from "../lib/drafts/unsaved.ts";

type BrowserHistory = ReturnType<typeof createBrowserHistory>;

const askBeforeLeaving = (event: Event) => event.preventDefault();

/** The page and its open tab, which is a form of its own. What else the address holds closes none. */
function placeOf(to: To): string {
  const { pathname = location.pathname, search = "" } = typeof to === "string" ? parsePath(to) : to;
  return pathname + /\b(?:section|tab)=[^&]*/.exec(search);
}

/** Hands each step that would leave unsaved changes to `ask`, which may take it later. */
function guardHistory(history: BrowserHistory, ask: (leave: () => void) => void): BrowserHistory {
  let shown = placeOf(history.location);
  /** What the next step through the browser's history is when it is the guard's own. */
  let ownStep: "return" | "leave" | undefined;

  /** True when the step has to wait for an answer. */
  function hold(to: To, leave: () => void): boolean {
    if (unsavedStore.getState().size === 0 || placeOf(to) === shown) return false;
    ask(leave);
    return true;
  }

  // The library reads the address through getters, so they have to stay.
  return Object.assign(Object.create(history) as BrowserHistory, {
    push(to: To, state?: unknown) {
      if (!hold(to, () => history.push(to, state))) history.push(to, state);
    },
    replace(to: To, state?: unknown) {
      if (!hold(to, () => history.replace(to, state))) history.replace(to, state);
    },
    listen: (listener: Parameters<BrowserHistory["listen"]>[0]) =>
      history.listen((update) => {
        const { action, delta, location } = update;
        if (action === "POP") {
          const step = ownStep;
          ownStep = undefined;
          if (step === "return") return;
          const leave = () => {
            ownStep = "leave";
            history.go(delta as number);
          };
          // The browser has gone there already.
          if (step !== "leave" && delta && hold(location, leave)) {
            ownStep = "return";
            history.go(-delta);
            return;
          }
        }
        shown = placeOf(location);
        listener(update);
      }),
  });
}

export function GuardedRouter({ children }: { children: ReactNode }) {
  const unsaved = useStore(unsavedStore);
  const [waiting, setWaiting] = useState<{ leave: () => void }>();
  const [history] = useState(() =>
    guardHistory(createBrowserHistory({ v5Compat: true }), (leave) => setWaiting({ leave })),
  );

  const hasUnsaved = unsaved.size > 0;
  useEffect(() => {
    if (!hasUnsaved) return;
    window.addEventListener("beforeunload", askBeforeLeaving);
    return () => window.removeEventListener("beforeunload", askBeforeLeaving);
  }, [hasUnsaved]);

  return (
    <>
      {/* A page that is still on its way shows as such; a transition would leave the earlier one standing. */}
      <HistoryRouter history={history} useTransitions={false}>
        {children}
      </HistoryRouter>
      {/* Above any dialog, which hides the rest of the page. */}
      {waiting &&
        createPortal(
          <ConfirmDialog
            title="Leave without saving?"
            message={[...new Set(unsaved.values())].join(" ")}
            confirmLabel="Leave"
            cancelLabel="Stay"
            onConfirm={() => {
              setWaiting(undefined);
              waiting.leave();
            }}
            onCancel={() => setWaiting(undefined)}
          />,
          document.body,
        )}
    </>
  );
}
