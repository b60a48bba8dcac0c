/** A start that fails says why, to the user and to the log, and leaves no process without a window behind. */

import { DISK_FULL_TEXT, isDiskFull, messageOf } from "#node/errors.ts";
import { log } from "#node/log.ts";
import { defaultDesktopOsLogger } from "./runtime/osLog/osLog.ts";
import type { Shell } from "./shell/types.ts";

export function createStartFailure({ shell, smokeTest }: { shell: Shell; smokeTest: boolean }) {
  let reported = false;
  return {
    reported: () => reported,
    async report(failure: unknown): Promise<void> {
      if (reported) return;
      reported = true;
      const message = isDiskFull(failure) ? DISK_FULL_TEXT : messageOf(failure);
      defaultDesktopOsLogger.write("E_INTERNAL", { level: "fatal", message: `Start failed: ${message}` });
      log.error(`Corvane Desktop could not start: ${message}`);
      process.exitCode = 1;
      if (!smokeTest)
        await shell.showError({ title: "Corvane Desktop could not start", message }).catch(() => {});
      shell.quit();
    },
  };
}

export type StartFailure = ReturnType<typeof createStartFailure>;
