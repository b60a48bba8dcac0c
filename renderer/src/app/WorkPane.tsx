/** Project work: the web app's own pages, framed. They need the account, so a sign-in may come first. */

import { useContext, useEffect, useRef, useState } from "react";
import { readDesktopRequest } from "#common/desktopFrame.ts";
import { AlertLine, Button, useAction } from "#ui/index.ts";
import { runTask } from "../agents/useAgentRuns.ts";
import { accountBridge, type Project } from "../lib/bridge/index.ts";
import { useAccount } from "../lib/daemonStatus.ts";
import { WEB_APP } from "../lib/publicSites.ts";
import { OWN_PROJECT_WORK_NOTE } from "./projects.ts";
import { parseWorkHash, readWorkProjectId, routeForPage, workFrameSrc } from "./routes.ts";
import { LocalOnly } from "./shellState.ts";

/**
 * The order of the checks matters: a link that can't be read comes first, then a project without
 * tasks, then "Local only", and the sign-in last. So nobody is asked to sign in for work that an
 * account wouldn't open here.
 */
export function WorkPane({ projects }: { projects: readonly Project[] }) {
  // The address and its count change together in one state, as the count becomes the key of the
  // frame. Only work links get in after the first render, so the message about a broken link can
  // only come from the hash that the pane started with.
  const [{ hash, visits }, setVisit] = useState(() => ({ hash: window.location.hash, visits: 0 }));
  const { account, refresh } = useAccount();
  const signIn = useAction();
  const localOnly = useContext(LocalOnly);

  useEffect(() => {
    const follow = (event: Event) => {
      const next = window.location.hash;
      // A link to the settings leaves the page below them as it is.
      if (!parseWorkHash(next)) return;
      // One to the page that was opened last opens it again: its user may have gone on in the frame.
      const isLink = !(event instanceof HashChangeEvent);
      // Giving back `last` itself keeps the frame. A link's plain event takes visits from 0 to 1,
      // and the browser's own event for the same hash then leaves it at 1. When the browser alone
      // tells of a new hash, as on going back, that counts as a visit too.
      setVisit((last) => (isLink || next !== last.hash ? { hash: next, visits: last.visits + 1 } : last));
    };
    window.addEventListener("hashchange", follow);
    return () => window.removeEventListener("hashchange", follow);
  }, []);

  const address = workFrameSrc(hash);
  if (!address)
    return (
      <section className="work-pane pane-empty-state" aria-label="Work">
        <h2 className="title">This work link could not be opened</h2>
        <p className="pane-empty-state__text">
          The link does not point to a project or task. Open Projects and choose one.
        </p>
      </section>
    );
  // `#/work` names no project and so matches none. A project that isn't in the list goes on to the
  // checks below.
  if (projects.some(({ id, synced }) => !synced && id === readWorkProjectId(hash)))
    return (
      <section className="work-pane pane-empty-state" aria-label="Work">
        <h2 className="title">Work needs an account</h2>
        <p className="pane-empty-state__text">{OWN_PROJECT_WORK_NOTE}</p>
      </section>
    );
  if (localOnly)
    return (
      <section className="work-pane pane-empty-state" aria-label="Work">
        <h2 className="title">This computer is set to local only</h2>
        <p className="pane-empty-state__text">
          Project work lies with your account. Switch this computer to connected under Privacy to open it.
        </p>
      </section>
    );
  // Any other state, also an account that isn't known yet, goes on to the frame.
  if (account?.state === "signed-out" || account?.state === "signing-in")
    return (
      <WorkSignInPrompt
        signingIn={account.state === "signing-in"}
        error={signIn.error}
        onSignIn={() =>
          void signIn.run(async () => {
            // The account is read again only once the sign-in has been started; if the start
            // fails, `refresh` isn't reached.
            await accountBridge.startSignIn();
            await refresh();
          }, "Could not open the browser sign-in page.")
        }
      />
    );
  // A new key has React drop the old iframe and load a new one. The address alone wouldn't do
  // that: runs r1 and r2 of one task frame the same page, since the run's id is left out of it.
  return <WorkFrame key={visits} address={address} />;
}

/**
 * Shows the page and carries out what it asks for by messages: to run a task, or to open another
 * page.
 */
function WorkFrame({ address }: { address: string }) {
  const frame = useRef<HTMLIFrameElement>(null);
  const { error, run } = useAction();

  useEffect(() => {
    const answer = ({ source, data }: MessageEvent) => {
      // Messages to the window may come from elsewhere, so only those of this iframe's own window
      // are read. The first test keeps a missing source from matching a missing contentWindow, as
      // both can be null.
      const request =
        source && source === frame.current?.contentWindow ? readDesktopRequest(data) : undefined;
      if (request?.type === "run-task") void run(() => runTask(request), "The agent could not be started.");
      if (request?.type !== "open-page") return;
      // "/app/library?x=1" gives "library" and changes the hash of this window. "/app/work" has no
      // route here, so it opens in a new window under the web app's address.
      const route = routeForPage(request.path);
      if (route) window.location.hash = `/${route}`;
      else window.open(`${WEB_APP}${request.path}`, "_blank", "noopener");
    };
    window.addEventListener("message", answer);
    return () => window.removeEventListener("message", answer);
  }, [run]);

  // The alert keeps its place among the children even when it is empty, so the iframe stays
  // mounted when an error comes or goes, and its user loses nothing.
  return (
    <>
      {error && <AlertLine>{error}</AlertLine>}
      <iframe ref={frame} className="work-frame" title="Project work" src={address} />
    </>
  );
}

/**
 * Holds no state of its own: progress and failure come from the caller, which also starts the
 * sign-in.
 */
export function WorkSignInPrompt({
  signingIn,
  error,
  onSignIn,
}: {
  signingIn: boolean;
  /**
   * Empty while there is nothing to tell; then no alert is drawn.
   */
  error: string;
  onSignIn(): void;
}) {
  return (
    <section className="work-pane pane-empty-state" aria-label="Work">
      <h2 className="title">Sign in to open project work</h2>
      <p className="pane-empty-state__text">
        Project work uses your Corvane account. Sign in with your browser, then return here.
      </p>
      <Button
        variant="primary"
        className="pane-empty-state__action"
        busy={signingIn && "Waiting for your browser…"}
        onClick={onSignIn}
      >
        Sign in with your browser
      </Button>
      {error && (
        <p className="field__error" role="alert">
          {error}
        </p>
      )}
    </section>
  );
}
