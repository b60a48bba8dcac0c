/** The account session: sign in through the browser, cancel that, or sign out on this device. */
import { useEffect, useRef, useState } from "react";
import { LinkButton, Popover, StatusDot, useAction } from "#ui/index.ts";
import { mayEndAgents } from "../agents/useAgentRuns.ts";
import { ACCOUNT_LABELS, ACCOUNT_UNREACHABLE, accountBridge } from "../lib/bridge/index.ts";
import { leaveChat } from "../lib/chatDraft.ts";
import { useAccount } from "../lib/daemonStatus.ts";
import { followTexts, leaveTexts } from "../lib/keptTexts.ts";

/**
 * Shows the account session as one trigger button with a popover and reports sign-ins and
 * sign-outs to the parent. The shared account hook supplies the state, and after each session call
 * the component refreshes that state instead of setting it by hand. What a press does depends on
 * the state: signed in, it toggles the popover; otherwise it starts or cancels a sign-in. Two
 * effects watch the same state, one telling the parent of a change, the other choosing whose kept
 * texts to follow.
 */
export function DesktopAccountMenu({ onAccountChanged }: { onAccountChanged(): void }) {
  const { account = ACCOUNT_UNREACHABLE, refresh } = useAccount();
  const [open, setOpen] = useState(false);
  const { busy, error, run } = useAction();
  const { state, user } = account;
  const signedIn = state === "signed-in";
  const name = user?.name || user?.email || "";

  // Starting from the first render's value means that mounting alone reports nothing.
  const wasSignedIn = useRef(signedIn);
  useEffect(() => {
    // While the local service doesn't answer, nobody has left.
    if (state === "unavailable") return;
    // The comparison also keeps a rerun harmless when only the callback's identity has changed.
    if (wasSignedIn.current !== signedIn) onAccountChanged();
    wasSignedIn.current = signedIn;
  }, [state, signedIn, onAccountChanged]);

  // Signed out, this is undefined, and the effect below passes exactly that on. Signed in without
  // an email, it follows nothing yet.
  const email = signedIn ? user?.email : undefined;
  useEffect(() => {
    // Right after a sign-in, it is not known yet whose it is.
    if (email || (!signedIn && state !== "unavailable")) void followTexts(email);
  }, [email, signedIn, state]);

  const press = async () => {
    if (signedIn) {
      setOpen((shown) => !shown);
      return;
    }
    // Every state but signed-in lands here, so a second press during "signing-in" cancels it.
    const done = await run(async () => {
      await (state === "signing-in" ? accountBridge.cancelSignIn() : accountBridge.startSignIn());
      await refresh();
    }, "Could not update the account session.");
    // The error text is drawn only inside the popover, so a failed attempt has to open it.
    if (!done) setOpen(true);
  };

  const signOut = () =>
    run(async () => {
      // Both questions come before anything ends. A no to the first skips the second, and either
      // no leaves the session and the popover as they are.
      if (!(await mayEndAgents()) || !(await leaveChat())) return;
      await accountBridge.signOut();
      // Reached only once the sign-out has succeeded; if that rejects, the texts stay and the
      // popover remains open to show the error.
      await leaveTexts();
      await refresh();
      setOpen(false);
    }, "Could not sign out.");

  return (
    <div className="account-menu">
      <Popover
        open={open}
        onOpenChange={(next, pressed) => {
          // A press on the trigger may mean sign-in, so it goes through press; other open changes
          // set the flag directly.
          if (pressed) void press();
          else setOpen(next);
        }}
        label="Account"
        align="end"
        trigger={
          <button
            type="button"
            className={`account-menu__trigger account-menu__trigger--${state}`}
            title={account.message}
            disabled={busy || state === "unavailable"}
            {...(signedIn ? {} : { "aria-expanded": undefined })}
          >
            <StatusDot />
            <span>{busy ? "Working…" : signedIn ? name || "Account" : ACCOUNT_LABELS[state]}</span>
          </button>
        }
      >
        <section className="account-session" aria-label="Account session">
          {name && (
            <p>
              <small>Signed in as</small>
              <strong className="named">{name}</strong>
              {user?.name && user.email && <small>{user.email}</small>}
            </p>
          )}
          <p>
            <strong>{signedIn ? "Connected" : "Attention needed"}</strong>
            <span role={error ? "alert" : undefined}>{error || account.message}</span>
          </p>
          {signedIn && account.persistence === "ephemeral" && (
            <p className="note">This sign-in lasts only while Corvane Desktop is open.</p>
          )}
          {signedIn && (
            <p className="note">
              Signing out here ends the window's session alone. If others use this computer, sign out in its
              browser too, and remove your vendor keys under Settings, Connections: else they can read your
              chats, and ask at your cost.
            </p>
          )}
          {signedIn && (
            <LinkButton disabled={busy} onClick={() => void signOut()}>
              Sign out on this device
            </LinkButton>
          )}
        </section>
      </Popover>
    </div>
  );
}
