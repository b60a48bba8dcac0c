/** Whether the application only checks itself, and where its data lies then. */
import { tmpdir } from "node:os";
import { join } from "node:path";

export const isSmokeTest = (env: NodeJS.ProcessEnv = process.env): boolean => env.CORVANE_SMOKE_TEST === "1";

/** Takes the place of the user's data folder. */
export const selfCheckFolder = (): string => join(tmpdir(), `corvane-desktop-smoke-${process.pid}`);
