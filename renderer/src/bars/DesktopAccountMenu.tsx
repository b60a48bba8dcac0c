/** The account session: sign in through the browser, cancel that, or sign out on this device. */
import { useEffect, useRef, useState } from "react";
import { LinkButton, Popover, StatusDot, useAction } from "#ui/index.ts";
import { mayEndAgents } from "../agents/useAgentRuns.ts";
import { ACCOUNT_LABELS, ACCOUNT_UNREACHABLE, accountBridge } from "../lib/bridge/index.ts";
import { leaveChat } from "../lib/chatDraft.ts";
import { useAccount } from "../lib/daemonStatus.ts";
import { leaveTexts, returnTexts } from "../lib/useKept.ts";

export function DesktopAccountMenu({ onAccountChanged }: { onAccountChanged(): void }) {
  const { account = ACCOUNT_UNREACHABLE, refresh } = useAccount();
  const [open, setOpen] = useState(false);
  const { busy, error, run } = useAction();
  const { state, user } = account;
  const signedIn = state === "signed-in";
  const name = user?.name || user?.email || "";

  const wasSignedIn = useRef(signedIn);
  useEffect(() => {
    // While the local service doesn't answer, nobody has left.
    if (state === "unavailable") return;
    if (wasSignedIn.current !== signedIn) onAccountChanged();
    wasSignedIn.current = signedIn;
  }, [state, signedIn, onAccountChanged]);

  const email = signedIn ? user?.email : undefined;
  const lastEmail = useRef(email);
  useEffect(() => {
    if (!email) return;
    // A session that ended by itself left the texts for who signs in again, and for nobody else.
    const left = lastEmail.current && lastEmail.current !== email ? leaveTexts(lastEmail.current) : undefined;
    lastEmail.current = email;
    void Promise.resolve(left).then(() => returnTexts(email));
  }, [email]);

  const press = async () => {
    if (signedIn) {
      setOpen((shown) => !shown);
      return;
    }
    const done = await run(async () => {
      await (state === "signing-in" ? accountBridge.cancelSignIn() : accountBridge.startSignIn());
      await refresh();
    }, "Could not update the account session.");
    if (!done) setOpen(true);
  };

  const signOut = () =>
    run(async () => {
      if (!(await mayEndAgents()) || !(await leaveChat(user?.email ?? ""))) return;
      await accountBridge.signOut();
      if (email) await leaveTexts(email);
      lastEmail.current = undefined;
      await refresh();
      setOpen(false);
    }, "Could not sign out.");

  return (
    <div className="account-menu">
      <Popover
        open={open}
        onOpenChange={(next, pressed) => {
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
            <LinkButton disabled={busy} onClick={() => void signOut()}>
              Sign out on this device
            </LinkButton>
          )}
        </section>
      </Popover>
    </div>
  );
}
