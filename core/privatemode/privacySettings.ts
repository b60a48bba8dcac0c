/**
 * The core process's view of the privacy settings. The daemon keeps them; a copy on the disk holds while it is
 * away, since private mode and the user's devices work without it.
 */

import { readJsonFileSync, writeOwnerFileSync } from "#node/ownerFiles.ts";
import { type PrivacySettings, parsePrivacySettings } from "#node/privacySettings.ts";
import type { IpcClient } from "../runtime/driftwellIpcClient.ts";
import { once } from "../shared/once.ts";

type Listener = (now: PrivacySettings, before: PrivacySettings) => void;

export interface PrivacySettingsStore {
  /** The first call waits for the daemon's word. */
  read(): Promise<PrivacySettings>;
  /** Takes over the settings in a reply of the daemon. */
  take(reply: unknown): void;
  onChange(listener: Listener): void;
}

export function createPrivacySettingsStore({
  client,
  getFilePath,
}: {
  client: Pick<IpcClient, "request">;
  getFilePath: () => string;
}): PrivacySettingsStore {
  const listeners: Listener[] = [];
  let known: PrivacySettings | undefined;
  const current = () => {
    known ??= parsePrivacySettings(readJsonFileSync(getFilePath()));
    return known;
  };

  function take(reply: unknown): void {
    const next = parsePrivacySettings(reply);
    const before = current();
    if (JSON.stringify(next) === JSON.stringify(before)) return;
    known = next;
    for (const listener of listeners) listener(next, before);
    writeOwnerFileSync(getFilePath(), JSON.stringify(next));
  }
  const askDaemon = once(() =>
    client
      .request("GET_PRIVACY_SETTINGS")
      .then(take)
      .catch(() => {}),
  );

  return {
    read: () => askDaemon().then(current),
    take,
    onChange: (listener) => void listeners.push(listener),
  };
}
