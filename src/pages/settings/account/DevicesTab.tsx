/** The devices that are signed in to the account. */
import { useNavigate } from "react-router";
import type { Device } from "#common/api/account.ts";
import { Badge, Button, LoadingState, useAction, useConfirmDialog } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { formatDateTime } from "../../../lib/format.ts";
import { useCachedQuery } from "../../../lib/requestCache.ts";
import { finishSaving, signOutByHand } from "../../../lib/signOut.ts";
import { loadDevices, removeDevice } from "../api.ts";
import { ErrorLine, SettingsCard, SettingsRow } from "../parts/index.ts";

/** A computer's window is signed in through a browser, which mostly stays signed in on the same computer. */
const BROWSER_NOTE =
  " If the computer was stolen or lost, also remove the browsers that were signed in on it: they are listed by themselves, read the same chats, and can sign the computer in again.";

/**
 * The list lives in the request cache under "auth:devices", and a removal edits that entry instead
 * of fetching it anew. `devices` falls back to an empty list, so the title counts 0 during the
 * first load. "No devices" needs both an empty list and no error, so that a failed load isn't
 * taken for an empty account.
 */
export function DevicesTab() {
  const {
    data: devices = [],
    loading,
    error,
    refetch,
    setData,
  } = useCachedQuery("auth:devices", loadDevices);
  const navigate = useNavigate();
  const removal = useAction();
  const [confirm, question] = useConfirmDialog();

  // A desktop device named "Laptop" gives "Laptop will be signed out and must sign in again."
  // followed by BROWSER_NOTE. An empty name turns into "This device", and the browser in use gets
  // its own message whatever its platform.
  const remove = async ({ id, name, platform, current: isThisBrowser }: Device) => {
    const confirmed = await confirm({
      title: "Remove this device?",
      message: isThisBrowser
        ? "You will be signed out here and must sign in again."
        : `${name || "This device"} will be signed out and must sign in again.${platform === "desktop" ? BROWSER_NOTE : ""}`,
      confirmLabel: "Remove",
    });
    // Pending changes are saved only when this browser removes itself, and before the removal,
    // since its session ends with it. If they can't be finished, the device stays signed in.
    if (!confirmed || (isThisBrowser && !(await finishSaving()))) return;
    // After a failed removal the list and the local session stay as they are, and the reason shows
    // through `removal.error`.
    if (!(await removal.run(() => removeDevice(id), "The device could not be removed."))) return;
    // For another device it is enough to filter its row out of the cached list. The updater starts
    // from an empty list if the cache holds nothing.
    if (isThisBrowser) {
      // The session has ended; the account's keys leave this browser, too.
      await signOutByHand();
      // This waits for the sign-out, so the login page opens only after the local session has been
      // cleared up.
      await navigate("/login");
    } else setData((current = []) => current.filter((device) => device.id !== id));
  };

  return (
    <div className="settings-stack">
      <QueryError error={error as Error | null} what="your devices" onRetry={refetch} />
      <ErrorLine text={removal.error} />
      <SettingsCard title={`Devices (${devices.length})`}>
        {loading ? (
          <LoadingState label="Loading..." />
        ) : (
          <div className="settings-list">
            {devices.length === 0 && !error && <p className="note">No devices</p>}
            {devices.map((device) => (
              <SettingsRow
                key={device.id}
                label={device.name}
                hint={`${device.platform} · Last seen ${formatDateTime(device.last_seen_at)}`}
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
