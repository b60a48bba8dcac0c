/** Where the daemon listens, and where the token lies that opens it. */
import { lstatSync, readFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join } from "node:path";

/**
 * The daemon's socket, for daemon, client and tool alike. All users of a computer share the temporary folder: where
 * the usual name is another user's, it is one with this user's id, and stays so while that socket exists.
 */
export function resolveEndpoint({
  env = process.env,
  folder = tmpdir(),
  uid = process.getuid?.(),
} = {}): string {
  if (env.DRIFTWELL_IPC_ENDPOINT) return env.DRIFTWELL_IPC_ENDPOINT;
  if (process.platform === "win32") return "\\\\.\\pipe\\driftwell-daemon";
  const ownerOf = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.uid;
  const [usual, own] = [join(folder, "driftwell.sock"), join(folder, `driftwell-${uid}.sock`)];
  return ownerOf(own) === uid || (ownerOf(usual) ?? uid) !== uid ? own : usual;
}

export const DEFAULT_TOKEN_FILE =
  process.env.DRIFTWELL_IPC_TOKEN_FILE || join(homedir(), ".driftwell", "ipc-token");

/** Where the daemon writes down on which socket it listens. */
export const endpointFileOf = (tokenFile: string): string => join(dirname(tokenFile), "ipc-endpoint");

/** For a shell or a scheduled script, whose temporary folder may be another one than the desktop's. */
export function findEndpoint(): string {
  try {
    return process.env.DRIFTWELL_IPC_ENDPOINT || readFileSync(endpointFileOf(DEFAULT_TOKEN_FILE), "utf8");
  } catch {
    return resolveEndpoint();
  }
}
