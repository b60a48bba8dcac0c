/** Where the programs of the runtime lie that ship with the application. */
import { resolveRuntimePath } from "../runtime/runtimeSupervisor.ts";
import type { Shell } from "../shell/types.ts";

export function runtimeFile(
  { packaged, paths }: Pick<Shell, "packaged" | "paths">,
  name: "dw" | "dw-daemon",
  override?: string,
): string {
  return resolveRuntimePath({
    override,
    isPackaged: packaged,
    resourcesPath: paths.resources,
    repoRoot: paths.application,
    runtimeName: process.platform === "win32" ? `${name}.exe` : name,
  });
}
