/** The database is compiled for one version of Node.js, which an update of the system can replace. */
import Database from "better-sqlite3";
import { CodedError, messageOf } from "#node/errors.ts";

/** Without it neither the service nor the daemon runs, and only `npm start` compiles it anew. */
export function requireDatabase(
  application: string,
  open = () => void new Database(":memory:").close(),
): void {
  try {
    open();
  } catch (cause) {
    if (!messageOf(cause).includes("NODE_MODULE_VERSION")) return;
    throw new CodedError(
      "NODE_CHANGED",
      `Node.js has changed since Corvane was built. Open a terminal in ${application} and type "npm start" once.`,
      { cause },
    );
  }
}
