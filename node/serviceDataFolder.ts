/** Where the service keeps its data, which only the user who runs it can read. */
import { homedir } from "node:os";
import { join } from "node:path";

export function findDataFolder({ env, platform } = process): string {
  if (env.CORVANE_CLOUD_DATA) return env.CORVANE_CLOUD_DATA;
  if (platform === "win32")
    return join(env.LOCALAPPDATA || join(homedir(), "AppData/Local"), "Corvane Cloud");
  if (platform === "darwin") return join(homedir(), "Library/Application Support/Corvane Cloud");
  return join(env.XDG_DATA_HOME || join(homedir(), ".local/share"), "corvane-cloud");
}

/**
 * A file that sends a browser on to the service's local page. The application opens this file and not the address,
 * because every user of a computer can read a browser's command line.
 */
export const findLocalPageFile = (): string => join(findDataFolder(), "local-page.html");
