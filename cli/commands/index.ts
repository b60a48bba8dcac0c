/** Every command of the tool, by its name. */
import type { Command } from "../command.ts";
import { captureCommand } from "./capture.ts";
import { hooksCommand, installHookCommand, mcpCommand } from "./developerTools.ts";
import { historyCommand } from "./history.ts";
import { importCommand } from "./import.ts";
import { publishCommand } from "./publish.ts";
import { routineCommand } from "./routine.ts";

/**
 * A key is the word typed after dw. Hooks in other tools' settings call capture by its name, so
 * renaming a key breaks commands that are already stored outside this program.
 */
export const COMMANDS: Readonly<Record<string, Command>> = {
  import: importCommand,
  history: historyCommand,
  hooks: hooksCommand,
  "install-hook": installHookCommand,
  mcp: mcpCommand,
  routine: routineCommand,
  publish: publishCommand,
  capture: captureCommand,
};
