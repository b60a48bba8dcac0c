/** Project work: the web app's own pages, framed. They need the account, so a sign-in may come first. */

import { useContext, useEffect, useState } from "react";
import { Button, useAction } from "#ui/index.ts";
import { accountBridge, type Project } from "../lib/bridge/index.ts";
import { useAccount } from "../lib/daemonStatus.ts";
import { OWN_PROJECT_WORK_NOTE } from "./projects.ts";
import { readWorkProjectId, workFrameSrc } from "./routes.ts";
import { LocalOnly } from "./shellState.ts";

export function WorkPane({ projects }: { projects: readonly Project[] }) {
  const [hash, setHash] = useState(() => window.location.hash);
  const { account, refresh } = useAccount();
  const signIn = useAction();
  const localOnly = useContext(LocalOnly);

  useEffect(() => {
    const follow = () => setHash(window.location.hash);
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
  if (account?.state === "signed-out" || account?.state === "signing-in")
    return (
      <WorkSignInPrompt
        signingIn={account.state === "signing-in"}
        error={signIn.error}
        onSignIn={() =>
          void signIn.run(async () => {
            await accountBridge.startSignIn();
            await refresh();
          }, "Could not open the browser sign-in page.")
        }
      />
    );
  return <iframe key={address} className="work-frame" title="Project work" src={address} />;
}

export function WorkSignInPrompt({
  signingIn,
  error,
  onSignIn,
}: {
  signingIn: boolean;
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
