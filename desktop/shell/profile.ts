/** The folder in which a browser keeps what it remembers: where it lies, whose it is, and that one process has it. */
import {
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { asRecord, parseJson } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import { writeOwnerFileSync } from "#node/ownerFiles.ts";
import { sha256Hex } from "#node/sha256Hex.ts";

/** Chromium refuses to run as root with its sandbox, so root's browser belongs to the user of nobody. */
export const NOBODY = 65_534;
export const isRoot = () => process.getuid?.() === 0;

const ROOTS_PROFILES = "/var/lib/corvane-desktop";
const OWNER_NOTE = "data-folder";

/** The browser's own offers to remember what is typed would lay themselves over the application. */
const PREFERENCES = {
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

/**
 * Where a profile lies. Root's browser runs as another user, who can't look into root's folders: its profiles
 * have a place of their own.
 */
export function profileFolder(userData: string, profile: string): string {
  if (!isRoot()) return join(userData, "browser", profile);
  const owner = sha256Hex(userData).slice(0, 16);
  return join(ROOTS_PROFILES, owner, profile);
}

/** For a data folder that is not to be used again. */
export function removeProfiles(userData: string): void {
  // The browser's helpers may be writing their last words.
  rmSync(join(profileFolder(userData, "any"), ".."), { recursive: true, force: true, maxRetries: 5 });
}

/** Profiles apart from their data folder do not go away with it; the next start removes them. */
function removeStrayProfiles(): void {
  for (const owner of readdirSync(ROOTS_PROFILES)) {
    const folder = join(ROOTS_PROFILES, owner);
    const note = join(folder, OWNER_NOTE);
    try {
      if (existsSync(note) && !existsSync(readFileSync(note, "utf8")))
        rmSync(folder, { recursive: true, force: true });
    } catch {
      // Another start removes it just now, or its browser is still writing.
    }
  }
}

function ownFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (isRoot()) chownSync(folder, NOBODY, NOBODY);
}

export function prepareProfile(userData: string, folder: string): void {
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  if (isRoot()) {
    const owner = join(folder, "..");
    mkdirSync(owner, { recursive: true, mode: 0o711 });
    // Whole at once: another start that found it empty would remove the profiles under their browser.
    const note = join(owner, OWNER_NOTE);
    if (!existsSync(note)) writeOwnerFileSync(note, userData);
    removeStrayProfiles();
  }
  ownFolder(folder);
  ownFolder(join(folder, "Default"));
  setPreferences(join(folder, "Default", "Preferences"));
}

/** Not while the browser runs, which writes the file itself. */
function setPreferences(file: string): void {
  const stored = existsSync(file) ? asRecord(parseJson(readFileSync(file, "utf8"))) : {};
  const autofill = { ...asRecord(stored.autofill), ...PREFERENCES.autofill };
  writeFileSync(file, JSON.stringify({ ...stored, ...PREFERENCES, autofill }), { mode: 0o600 });
  if (isRoot()) chownSync(file, NOBODY, NOBODY);
}

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}

/**
 * The profile's lock names a host and a process. A lock left by a renamed computer would make the browser
 * wait in a dialog for ever. The application holds a lock of its own, so only a browser that is still ending
 * can hold this one rightly.
 */
export async function clearLock(folder: string, patience: number): Promise<void> {
  const holder = () => {
    try {
      const [, host, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(join(folder, "SingletonLock"))) ?? [];
      if (host !== hostname()) return false;
      // A killed browser leaves its lock, and after a restart of the computer any program may have its number.
      return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(`--user-data-dir=${folder}`);
    } catch {
      return false;
    }
  };
  const deadline = performance.now() + Math.min(patience, 5_000);
  while (holder()) {
    if (performance.now() > deadline)
      throw new CodedError(
        "BROWSER_PROFILE_IN_USE",
        "Another browser process still uses Corvane's browser profile. End it, or restart the computer, and start again.",
      );
    await sleep(50);
  }
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"])
    rmSync(join(folder, name), { force: true });
}
