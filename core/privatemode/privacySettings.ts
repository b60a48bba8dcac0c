/**
 * The core process's view of the privacy settings. The daemon keeps them; a copy on the disk holds while it is
 * away, since private mode and the user's devices work without it.
 */

import { existsSync } from "node:fs";
import { asRecord } from "#common/normalise.ts";
import { readJsonFileSync, writeOwnerFileSync } from "#node/ownerFiles.ts";
import { type PrivacySettings, parsePrivacySettings, STRICTEST_SETTINGS } from "#node/privacySettings.ts";
import type { IpcClient } from "../runtime/driftwellIpcClient.ts";
import { once } from "../shared/once.ts";

type Listener = (now: PrivacySettings, before: PrivacySettings) => void;

export interface PrivacySettingsStore {
  /** The first call waits for the daemon's word. */
  read(): Promise<PrivacySettings>;
  /** Takes over the settings in a reply of the daemon. */
  take(reply: unknown): void;
  onChange(listener: Listener): void;
  /** Those that held before the daemon lost its data, until the user has chosen anew. */
  earlier(): PrivacySettings | undefined;
}

interface Copy {
  readonly settings: PrivacySettings;
  readonly earlier?: PrivacySettings | undefined;
}

/** A copy that is damaged must not read as the defaults, which let more out than the user may have allowed. */
function readCopy(path: string): Copy | undefined {
  if (!existsSync(path)) return undefined;
  const stored = asRecord(readJsonFileSync(path));
  if (typeof stored.localPrivateMode !== "boolean") return { settings: STRICTEST_SETTINGS };
  return {
    settings: parsePrivacySettings(stored),
    earlier: stored.earlier ? parsePrivacySettings(stored.earlier) : undefined,
  };
}

export function createPrivacySettingsStore({
  client,
  getFilePath,
}: {
  client: Pick<IpcClient, "request">;
  getFilePath: () => string;
}): PrivacySettingsStore {
  const listeners: Listener[] = [];
  let known: Copy | undefined;
  const keep = ({ settings, earlier }: Copy) =>
    writeOwnerFileSync(getFilePath(), JSON.stringify({ ...settings, earlier }));
  const copy = (): Copy | undefined => {
    if (known) return known;
    const isThere = existsSync(getFilePath());
    known = readCopy(getFilePath());
    // A damaged file was set aside, and the next start must not find none.
    if (known && isThere && !existsSync(getFilePath())) keep(known);
    return known;
  };
  const current = () => copy()?.settings ?? parsePrivacySettings(undefined);

  function take(reply: unknown): void {
    const settings = parsePrivacySettings(reply);
    const [before, stored] = [current(), copy()];
    const lost = typeof asRecord(reply).dataSetAside === "string";
    const next: Copy = { settings, earlier: lost ? (stored?.earlier ?? stored?.settings) : undefined };
    if (JSON.stringify(next) === JSON.stringify(stored)) return;
    known = next;
    if (JSON.stringify(settings) !== JSON.stringify(before))
      for (const listener of listeners) listener(settings, before);
    keep(next);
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
    earlier: () => copy()?.earlier,
  };
}
