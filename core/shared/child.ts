/**
 * Child processes that nobody waits for: no console window, no streams, and no start error that could end
 * the core process because nobody listened for it.
 */
import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";

export type SpawnLike = (command: string, args: readonly string[], options: SpawnOptions) => ChildProcess;

export interface QuietOptions {
  spawnImpl?: SpawnLike;
  /** The process is ended after this time. */
  timeoutMs?: number;
  /** It goes on when the core process ends. */
  detached?: boolean;
}

/** Resolves once the process runs; rejects when it can't be started. */
export function startQuietly(command: string, args: readonly string[], options: QuietOptions = {}) {
  const { spawnImpl = spawn, timeoutMs, detached = false } = options;
  return new Promise<ChildProcess>((resolve, reject) => {
    const child = spawnImpl(command, args, {
      detached,
      stdio: "ignore",
      windowsHide: true,
      ...(timeoutMs !== undefined && { timeout: timeoutMs }),
    });
    child.once("spawn", () => resolve(child));
    child.on("error", reject);
    child.unref();
  });
}
