/** What the workspaces find on the made-up user's computer. */
import { chatAnswers } from "./chatAnswers.ts";
import type { Answers } from "./fakeBridge.ts";
import { fileAnswers } from "./fileAnswers.ts";
import { historyAnswers } from "./historyAnswers.ts";
import { libraryAnswers } from "./libraryAnswers.ts";
import { projectAnswers } from "./projectAnswers.ts";
import { routineAnswers } from "./routineAnswers.ts";
import { togetherAnswers } from "./togetherAnswers.ts";

/**
 * Merges the workspaces' tables of answers into one. Where two of them have the same channel, the
 * one that is spread later wins. Each call runs the builders again.
 */
export const workspaceAnswers = (): Answers => ({
  ...chatAnswers(),
  ...fileAnswers(),
  ...historyAnswers(),
  ...libraryAnswers(),
  ...projectAnswers(),
  ...routineAnswers(),
  ...togetherAnswers(),
});
