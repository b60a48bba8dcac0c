/** Links, tests and disconnects the private chat with the service's Telegram bot. */
import { useState } from "react";
import type { TelegramChannel, TelegramLinkCode, TelegramScope } from "#common/api/settings/notifications.ts";
import { Badge, Button, Checkbox, Notice, useAction } from "#ui/index.ts";
import { KeptKeyOffer } from "../../../components/keptKeys/KeptKeyOffer.tsx";
import { disconnectTelegram, linkTelegram, recordConsent, testTelegram } from "../api.ts";
import { SettingsCard, SettingsRow } from "../parts/index.ts";
import { toggleItem } from "../parts/lists.ts";

/**
 * Walks the user through linking a private chat: choose scopes, tick the consent, request a code,
 * then send it to the bot. The card doesn't notice when the bot accepts the code; `connected`
 * comes from the loaded channel, hence the request to reload the page. Once connected, the scopes
 * are fixed, and the card offers a test message and disconnecting instead. This version is shown
 * in the consent text and sent with both the consent record and the link request, so all three
 * name the same wording.
 */
const TELEGRAM_CONSENT_VERSION = "2026-10-26.v1";

/**
 * The ids are what the link request sends. A `required` scope has its box disabled, so it can't be
 * deselected.
 */
const TELEGRAM_SCOPES: readonly {
  id: TelegramScope;
  label: string;
  description: string;
  required?: boolean;
}[] = [
  {
    id: "notifications",
    label: "Notifications & alerts",
    description: "Receive safety alerts, mentions, and activity notifications in Telegram.",
    required: true,
  },
  {
    id: "capture",
    label: "Memory capture (/remember)",
    description: "Save private notes from Telegram into your memory.",
  },
  {
    id: "ask",
    label: "Grounded questions (/ask)",
    description: "Ask questions in Telegram grounded in your memory and history.",
  },
];

/**
 * The lifetime is in seconds and shown in rounded minutes: the fallback of 600 reads as 10, and 90
 * would read as 2.
 */
function LinkCode({ token, link, expires_in = 600 }: TelegramLinkCode) {
  return (
    <Notice>
      <p>
        One-time link code (expires in {Math.round(expires_in / 60)} minutes): <code>{token}</code>
      </p>
      <p>
        Open{" "}
        <a href={link} target="_blank" rel="noopener noreferrer">
          {link}
        </a>{" "}
        or send <code>/start {token}</code> to the bot in a private 1:1 chat. Reload this page afterwards.
      </p>
    </Notice>
  );
}

export function TelegramCard({ channel = {} }: { channel: TelegramChannel | undefined }) {
  // Needs a chat, and `enabled` must not be `false`; a channel that leaves `enabled` out counts as
  // connected.
  const [connected, setConnected] = useState(Boolean(channel.chat_id) && channel.enabled !== false);
  // An empty list is treated like a missing one, so the choice starts with notifications alone.
  const [scopes, setScopes] = useState<TelegramScope[]>(
    channel.scopes?.length ? channel.scopes : ["notifications"],
  );
  // Starts unticked at each mount, and Connect stays disabled until it is ticked.
  const [consents, setConsents] = useState(false);
  const [linkCode, setLinkCode] = useState<TelegramLinkCode>();
  const [outcome, setOutcome] = useState("");
  const { busy, error, run } = useAction();

  // Runs one action and reports it in the status line. The old outcome is cleared first, so it
  // can't stand there while the next action runs or after it has failed. Connecting passes an
  // empty success text, because the link code that appears is its result.
  const request = async (work: () => Promise<unknown>, success: string, failure: string) => {
    setOutcome("");
    if (await run(work, failure)) setOutcome(success);
  };
  const connect = async () => {
    // The record names the chosen scopes, ending for example in `:notifications,ask`. It is sent
    // first, but its failure is ignored and doesn't stop the linking; the link request carries the
    // consent version itself.
    await recordConsent(`telegram:${TELEGRAM_CONSENT_VERSION}:${scopes.join(",")}`).catch(() => {});
    setLinkCode(await linkTelegram({ scopes, consent_version: TELEGRAM_CONSENT_VERSION }));
  };
  // The state changes only after the service has answered, so a failed call leaves the card
  // connected. Clearing the code keeps one from before from showing up again beside the Connect
  // button.
  const disconnect = async () => {
    await disconnectTelegram();
    setConnected(false);
    setLinkCode(undefined);
  };

  return (
    <SettingsCard title="Telegram Companion">
      <SettingsRow
        label={connected ? "Connected to Telegram (private 1:1 chat)" : "Connect Telegram Companion"}
        hint="Standard Telegram Bot API chats are NOT end-to-end encrypted (unlike Secret Chats). Messages pass through Telegram servers before reaching Corvane. Group and supergroup chats are disabled in v1."
      >
        <Badge tone={connected ? "good" : undefined}>{connected ? "Connected" : "Not connected"}</Badge>
      </SettingsRow>
      <fieldset className="notification-entry">
        <legend className="field__label">Allowed Telegram scopes</legend>
        {TELEGRAM_SCOPES.map(({ id, label, description, required }) => (
          <Checkbox
            key={id}
            checked={scopes.includes(id)}
            disabled={required || connected}
            onChange={() => setScopes(toggleItem(scopes, id))}
          >
            {label} — {description}
          </Checkbox>
        ))}
      </fieldset>
      {scopes.includes("ask") && <KeptKeyOffer what="A question in Telegram" />}
      {!connected && (
        <Checkbox checked={consents} onChange={(event) => setConsents(event.target.checked)}>
          I understand that standard Telegram Bot chats are processed by Telegram (third-party processor) and
          are not end-to-end encrypted, and I consent to linking my Corvane account (
          {TELEGRAM_CONSENT_VERSION}).
        </Checkbox>
      )}
      {linkCode && <LinkCode {...linkCode} />}
      <div className="row">
        {connected ? (
          <>
            <Button
              disabled={busy}
              onClick={() =>
                request(
                  testTelegram,
                  "Test notification sent to Telegram.",
                  "Could not send test notification",
                )
              }
            >
              Send test notification
            </Button>
            <Button
              variant="danger"
              disabled={busy}
              onClick={() => request(disconnect, "Telegram disconnected.", "Could not disconnect Telegram")}
            >
              Disconnect Telegram
            </Button>
          </>
        ) : (
          <Button
            disabled={!consents}
            busy={busy && "Generating link..."}
            onClick={() => request(connect, "", "Could not generate Telegram link code")}
          >
            Connect Telegram
          </Button>
        )}
        <p role="status">{error || outcome}</p>
      </div>
    </SettingsCard>
  );
}
