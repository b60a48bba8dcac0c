/** Stands in the place of a page whose code did not arrive, and goes on by itself when it can. */
import { useEffect, useState } from "react";
import { Button, LinkButton } from "#ui/index.ts";
import { PageSkeleton } from "../components/PageSkeleton.tsx";
import { doubtConnection, nextChance } from "../lib/api/connection.ts";
import { isTabHeld } from "../lib/drafts/holdTab.ts";
import { forgetFailedPages } from "../lib/lazyPage.ts";
import { findHostRelease, loadNewRelease } from "./staleModules.ts";

/**
 * Serves twice: as the pause handed to `nextChance`, and as the span in which another failure
 * counts as a repeated one.
 */
const PAUSE_MS = 5_000;

/** A single lost request is made up for at once; a page that fails again takes a rest. */
let retriedAt = Number.NEGATIVE_INFINITY;

/**
 * Finds out first whether the host can be reached and which release it has. Another release is
 * loaded, an unreachable host is asked again after a pause, and otherwise the page is simply
 * retried through `onRetry`.
 */
export function MissingCode({ onRetry }: { onRetry(): void }) {
  const [state, setState] = useState<"looking" | "updating" | "unreachable" | "failing">("looking");
  // The time has to be noted before `onRetry`, which takes this component off the screen.
  // `retriedAt` belongs to the module, so the next instance can still read it if the page fails
  // again. Failed pages are forgotten before the children are rendered once more.
  const retry = () => {
    retriedAt = performance.now();
    forgetFailedPages();
    onRetry();
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: each failure is looked into once
  useEffect(() => {
    // Cleared on unmount and checked after each wait, so that a look still under way neither
    // retries nor reloads once the user has moved on or pressed the button.
    let isShown = true;
    const lookInto = async () => {
      let release = await findHostRelease();
      while (isShown && release === "unknown") {
        setState("unreachable");
        doubtConnection();
        await nextChance(PAUSE_MS);
        release = await findHostRelease();
      }
      if (isShown && release === "another") {
        setState("updating");
        // A held tab puts the reload off for as long as it is held; the link in the notice asks
        // for a forced one meanwhile.
        while (isShown && isTabHeld()) await nextChance(PAUSE_MS);
        return isShown ? loadNewRelease() : undefined;
      }
      // With a retry at 10,000 ms and a new failure at 12,000, the difference of 2,000 is below
      // the pause and the page rests first. Before any retry the difference is infinite, so the
      // first failure is made up for at once.
      if (isShown && performance.now() - retriedAt < PAUSE_MS) {
        setState("failing");
        await nextChance(PAUSE_MS);
      }
      if (isShown) retry();
    };
    void lookInto();
    return () => {
      isShown = false;
    };
  }, []);

  if (state === "looking") return <PageSkeleton />;
  if (state === "updating") {
    return (
      <div className="full-notice" role="status">
        <h1 className="title">Updating to the latest version…</h1>
        <p className="lead">
          If this doesn’t refresh automatically,{" "}
          <LinkButton onClick={() => void loadNewRelease({ force: true })}>reload now</LinkButton>.
        </p>
      </div>
    );
  }
  return (
    <div className="full-notice" role="status">
      <h1 className="title">This page has not arrived</h1>
      <p className="lead">
        {state === "unreachable" &&
          "Corvane can't be reached, and this browser does not have the page yet. It opens by itself as soon as there is a connection."}
        {state === "failing" && "Some of it got lost on the way. Corvane tries again by itself."}
      </p>
      <Button onClick={retry}>Try again</Button>
    </div>
  );
}
