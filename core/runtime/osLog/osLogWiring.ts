/** Routes what nothing else caught, and the loss of the shell's processes, into the system's error log. */
import { messageOf } from "#node/errors.ts";
import type { Shell } from "../../shell/types.ts";
import { defaultDesktopOsLogger, type OsSystemErrorLogger } from "./osLog.ts";

export interface ProcessLike {
  on(event: "uncaughtException" | "unhandledRejection", listener: (failure: unknown) => void): unknown;
}

export interface OsErrorLoggingOptions {
  app?: Pick<Shell, "on">;
  processLike?: ProcessLike;
  logger?: Pick<OsSystemErrorLogger, "write">;
}

export function installOsErrorLogging(options: OsErrorLoggingOptions = {}): void {
  const { app, processLike = process, logger = defaultDesktopOsLogger } = options;
  const write = (level: "fatal" | "error", message: string) => {
    try {
      logger.write("E_INTERNAL", { level, message });
    } catch {
      // The hooks must not raise what they are there to record.
    }
  };
  processLike.on("uncaughtException", (failure) =>
    write("fatal", `Uncaught exception: ${messageOf(failure)}`),
  );
  processLike.on("unhandledRejection", (reason) =>
    write("error", `Unhandled rejection: ${messageOf(reason)}`),
  );
  app?.on("page-gone", ({ reason }) => write("error", `Renderer process gone: ${reason || "unknown"}`));
  app?.on("child-gone", ({ type, reason }) =>
    write("error", `${type || "Child"} process gone: ${reason || "unknown"}`),
  );
}
