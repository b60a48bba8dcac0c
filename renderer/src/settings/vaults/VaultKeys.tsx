/** The identity behind everything private: its account type, its security code and the e-mail address linked to it. */

import { type FormEvent, useState } from "react";
import {
  AlertLine,
  Button,
  DescriptionList,
  PaneEmptyState,
  TextField,
  useAction,
  useLoad,
} from "#ui/index.ts";
import { accountBridge, type IdentityStatus, identityBridge } from "../../lib/bridge/index.ts";
import { useAccount } from "../../lib/daemonStatus.ts";
import { FailureLine } from "../../lib/failureLine.tsx";
import { DevicesSection } from "./DevicesSection.tsx";
import { RestoreIdentity } from "./RestoreIdentity.tsx";
import { TeamVaultForm } from "./TeamVaultForm.tsx";
import { VaultContainers } from "./VaultContainers.tsx";

/**
 * The key type covers every account type of the bridge, so a type added there without a label here
 * fails the type check.
 */
const ACCOUNT_TYPE_LABELS: Record<IdentityStatus["accountType"], string> = {
  anonymous: "Anonymous",
  "email-linked": "Email-linked",
  team: "Team",
  none: "None",
};

/** An address counts as linked once the account's service has confirmed it, and not because it was typed. */
function describeLink({ attestationStatus, attestedEmail }: IdentityStatus): string {
  // This status alone makes the address count as confirmed; an address with another status is
  // shown as not confirmed yet, and a missing or empty one as not linked.
  if (attestationStatus === "server-confirmed") return `${attestedEmail}, confirmed by Corvane`;
  return attestedEmail ? `${attestedEmail}, not confirmed yet` : "Not linked to an email account";
}

/**
 * An email-linked account reads as "Anonymous" until the service has confirmed the address, which
 * agrees with what `describeLink` says in the row below. The other types keep their own label
 * whatever the attestation says.
 */
const describeType = ({ accountType, attestationStatus }: IdentityStatus) =>
  ACCOUNT_TYPE_LABELS[
    accountType === "email-linked" && attestationStatus !== "server-confirmed" ? "anonymous" : accountType
  ];

/**
 * The early returns depend on their order: failure, still loading, locked, no identity, and only
 * then the full page. The hooks stand above them all, because React needs the same hooks in the
 * same order on each render.
 */
export function VaultKeys() {
  const identity = useLoad(identityBridge.getIdentityStatus);
  const { data: status, reload } = identity;
  const { account } = useAccount();
  // Undefined both when signed out and while the account is not known. The email form therefore
  // asks for `account` as well, so that it is not offered before the account state has arrived.
  const user = account?.state === "signed-in" ? account.user : undefined;
  if (identity.error) return <FailureLine action="" load={identity} />;
  if (!status) return <PaneEmptyState text="Opening your keyring…" />;
  // A fingerprint without a configured identity means that one exists but is locked. This has to
  // come before the next check, which would otherwise tell its owner to create an identity.
  if (!status.configured && status.fingerprint)
    return (
      <AlertLine onRetry={() => void reload()}>
        Your keyring is locked. Unlock it to see your devices and containers.
      </AlertLine>
    );
  // Only the case without a fingerprint is left here, so there is no identity yet.
  if (!status.configured)
    return (
      <PaneEmptyState text="Create your identity first. Then you can pair a second device so your private memory follows you everywhere, still readable only by you." />
    );
  // A signed-in user sees the account's address, or the name if the address is empty, in place of
  // the account type, and the row about the linked email is left out.
  return (
    <>
      <section aria-labelledby="vault-keys">
        <h2 className="title" id="vault-keys">
          Your devices and keys
        </h2>
        <DescriptionList
          pairs={[
            user ? ["Signed in as", user.email || user.name] : ["Account type", describeType(status)],
            ["Security code", <code key="code">{status.fingerprint ?? "Not yet created"}</code>],
            user ? null : ["Email linked", describeLink(status)],
          ]}
        />
        {user && (
          <p className="note">
            Private chats are not in your account: “Export encrypted” below saves them. Your account's chats,
            memories and projects are in no export on this page. They lie with Corvane's service, which runs
            on this computer unless somebody runs it for you. Then save them with “Export account” under
            Privacy, now and then and before you give this computer away.
          </p>
        )}
        {account && !user && !status.attestedEmail && <EmailLink onLinked={reload} />}
      </section>
      <RestoreIdentity onRestored={() => void reload()} />
      <DevicesSection />
      <TeamVaultForm />
      <VaultContainers />
    </>
  );
}

/**
 * `onLinked` reloads the identity in the parent. Once that brings an attested address, the parent
 * stops rendering this form.
 */
function EmailLink({ onLinked }: { onLinked(): Promise<void> }) {
  const [email, setEmail] = useState("");
  const { busy, error, run } = useAction();

  const link = (event: FormEvent) => {
    event.preventDefault();
    const address = email.trim();
    if (!address) return;
    void run(async () => {
      // Comes first because the rest builds on it: if it is rejected, no sign-in starts and the
      // typed address stays in the field.
      await identityBridge.attestEmail(address);
      // The address is already attested at this point, so a sign-in that cannot start must not
      // appear as a failed link, nor keep the field from being cleared and the status from being
      // reloaded.
      await accountBridge.startSignIn().catch(() => {});
      setEmail("");
      await onLinked();
    }, "Could not link this email address.");
  };

  return (
    <form className="stack vault-form" aria-label="Link Corvane email account" onSubmit={link}>
      <TextField
        label="Link a Corvane email account (keeps your existing device keypair and containers)"
        type="email"
        placeholder="you@example.com"
        value={email}
        onChange={(event) => setEmail(event.target.value)}
      />
      {error && <AlertLine>{error}</AlertLine>}
      <div>
        <Button type="submit" busy={busy && "Linking…"} disabled={!email.trim()}>
          Link email account
        </Button>
      </div>
    </form>
  );
}
