/** The devices that are signed in to the account, and the code that links the desktop application. */
import { useState } from "react";
import type { Device } from "#common/api/account.ts";
import { Badge, Button, LoadingState, useAction, useConfirmDialog } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { formatDate } from "../../../lib/format.ts";
import { createPairingCode } from "../../../lib/planes.ts";
import { useCachedQuery } from "../../../lib/requestCache.ts";
import { loadDevices, removeDevice } from "../api.ts";
import { ErrorLine, SettingsCard, SettingsRow } from "../parts/index.ts";

function DesktopLinkCard() {
  /** Empty when the service gave none. */
  const [code, setCode] = useState<string>();
  const { busy, run } = useAction();
  const create = async () => setCode((await createPairingCode().catch(() => undefined))?.code ?? "");
  return (
    <div className="stack">
      <SettingsRow
        label="Link Corvane Desktop"
        hint="Pair this browser with Corvane Desktop so private conversations can be opened here while your desktop is online. This version of Corvane Desktop takes no code."
      >
        {!code && (
          <Button busy={busy && "Creating code"} onClick={() => run(create)}>
            Create pairing code
          </Button>
        )}
      </SettingsRow>
      {code && (
        <p role="status">
          Enter this code in Corvane Desktop: <code className="pairing-code">{code}</code>
        </p>
      )}
      {code === "" && (
        <p role="status">
          Pairing codes are not available on this server yet. Sign in from Corvane Desktop instead.
        </p>
      )}
    </div>
  );
}

export function DevicesTab() {
  const {
    data: devices = [],
    loading,
    error,
    refetch,
    setData,
  } = useCachedQuery("auth:devices", loadDevices);
  const removal = useAction();
  const [confirm, question] = useConfirmDialog();

  const remove = async ({ id, name }: Device) => {
    const confirmed = await confirm({
      title: "Remove this device?",
      message: `${name || "This device"} will be signed out and must sign in again.`,
      confirmLabel: "Remove",
    });
    if (confirmed && (await removal.run(() => removeDevice(id), "The device could not be removed.")))
      setData((current = []) => current.filter((device) => device.id !== id));
  };

  return (
    <div className="settings-stack">
      <QueryError error={error as Error | null} what="your devices" onRetry={refetch} />
      <ErrorLine text={removal.error} />
      <SettingsCard title={`Devices (${devices.length})`}>
        <DesktopLinkCard />
        {loading ? (
          <LoadingState label="Loading..." />
        ) : (
          <div className="settings-list">
            {devices.length === 0 && !error && <p className="note">No devices</p>}
            {devices.map((device) => (
              <SettingsRow
                key={device.id}
                label={device.name}
                hint={`${device.platform} · Last seen ${formatDate(device.last_seen_at)}`}
              >
                {device.current && <Badge>This browser</Badge>}
                <Button small variant="danger" onClick={() => remove(device)}>
                  Remove
                </Button>
              </SettingsRow>
            ))}
          </div>
        )}
      </SettingsCard>
      {question}
    </div>
  );
}
