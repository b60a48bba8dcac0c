/** The consent for the Telegram companion, with what it may do. */

import { useState } from "react";
import { Button, Checkbox, Notice, StatusLine, TextField } from "#ui/index.ts";
import { HAS_TELEGRAM_BOT } from "../../lib/publicSites.ts";
import {
  linkTelegram,
  readTelegramLink,
  saveTelegramLink,
  TELEGRAM_CONSENT_VERSION,
  TELEGRAM_SCOPES,
  type TelegramScope,
  unlinkTelegram,
} from "./telegram.ts";

/**
 * Holds the stored record as state and writes each change of scope, workspace or consent to the
 * store at once. The Connect button does not save the choices for the first time; it stamps the
 * consent with its version and time.
 */
export function TelegramCompanion({ busy }: { busy: boolean }) {
  // Does not apply to the Disconnect button, which looks at busy alone. A record that is already
  // stored can thus be cleared where linking is not offered.
  const disabled = busy || !HAS_TELEGRAM_BOT;
  // The function itself is passed, not its result, so the store is read on the first render and
  // not on later ones.
  const [link, setLink] = useState(readTelegramLink);
  // The field keeps what is typed, blanks included; what is stored is trimmed.
  const [workspace, setWorkspace] = useState(link.workspaceId);
  const [status, setStatus] = useState("");

  // State is set from what saveTelegramLink returns, the normalized record, so the controls show
  // what was stored and not what was asked for.
  const save = (fields: Partial<typeof link>) => setLink(saveTelegramLink({ ...link, ...fields }));
  // With ["notifications", "ask"], toggling "ask" leaves ["notifications"], and toggling "capture"
  // appends it at the end. Taking out "notifications" would have no effect, as saving puts it
  // back.
  const toggle = (scope: TelegramScope) =>
    save({
      scopes: link.scopes.includes(scope)
        ? link.scopes.filter((one) => one !== scope)
        : [...link.scopes, scope],
    });

  return (
    <section className="settings-block" aria-label="Telegram companion">
      <h3 className="heading">Telegram companion</h3>
      <p className="lead">
        Standard Telegram Bot chats are not end-to-end encrypted (unlike Secret Chats). Messages pass through
        Telegram servers as a third-party processor before reaching Corvane. Group and supergroup chats are
        disabled in version 1.
      </p>
      {!HAS_TELEGRAM_BOT && (
        <Notice>Telegram is connected in the web app, under Settings, Account, Notifications.</Notice>
      )}
      <div className="telegram-scopes">
        <div>
          <strong>Bound workspace</strong>
          <small>Choose which workspace receives captured notes and answers questions.</small>
          <TextField
            label={<span className="unseen">Telegram bound workspace</span>}
            placeholder="default"
            disabled={disabled}
            value={workspace}
            onChange={(event) => {
              // If the field showed link.workspaceId instead, emptying it would at once fill in
              // "default", and a name could not be typed from scratch.
              setWorkspace(event.target.value);
              save({ workspaceId: event.target.value });
            }}
          />
        </div>
        {TELEGRAM_SCOPES.map((scope) => (
          <div key={scope.id}>
            <Checkbox
              checked={link.scopes.includes(scope.id)}
              disabled={scope.required || disabled}
              onChange={() => toggle(scope.id)}
            >
              <strong>{scope.label}</strong>
            </Checkbox>
            <small>{scope.description}</small>
          </div>
        ))}
      </div>
      <label className="consent">
        <input
          type="checkbox"
          checked={link.consentAccepted}
          disabled={disabled}
          onChange={(event) => save({ consentAccepted: event.target.checked })}
        />
        <span>
          I understand that standard Telegram Bot chats are processed by Telegram and are not end-to-end
          encrypted, and I consent to linking my workspace ({TELEGRAM_CONSENT_VERSION}).
        </span>
      </label>
      {status && <StatusLine>{status}</StatusLine>}
      <div className="row">
        <Button
          variant="primary"
          disabled={disabled || !link.consentAccepted}
          onClick={() => {
            // Takes only the workspace and the scopes from link. The result has connected false,
            // so it is the consent version that makes the Disconnect button appear.
            setLink(linkTelegram(link));
            setStatus(
              "Consent saved. Open Settings in your Corvane web account to complete the Telegram link.",
            );
          }}
        >
          Connect Telegram
        </Button>
        {(link.connected || link.consentVersion !== null) && (
          <Button
            disabled={busy}
            onClick={() => {
              // The workspace field has its own state and does not follow link, so it is reset by
              // hand. Otherwise the old name would stay in the field while the store holds
              // "default".
              const cleared = unlinkTelegram();
              setLink(cleared);
              setWorkspace(cleared.workspaceId);
              setStatus("Telegram companion disconnected.");
            }}
          >
            Disconnect Telegram
          </Button>
        )}
      </div>
    </section>
  );
}
