/** What an agent on this computer is told of a task: as one in the service, also what was said about it since. */
import type { WorkComment, WorkItemDetails } from "#common/api/work/tasks.ts";
import { MAX_GOAL } from "#common/desktopFrame.ts";
import { holdBackTricks } from "#common/knownTricks.ts";
import { dayKey, readWallClock } from "#common/periods.ts";
import { indentLines } from "#common/text.ts";
import { describeTask } from "#common/work.ts";

const CUT = "\n\n[This task is longer. Only its beginning stands here: say so in your answer.]";
const OLDER = "\n\nOlder comments are left out.";
/** Beside either of these. */
const ROOM = MAX_GOAL - CUT.length;

const writeComment = ({ attempt_id, body, created_at }: WorkComment) =>
  `\n\n${attempt_id ? "From an earlier run" : "A comment"}, ${dayKey(readWallClock(Date.parse(created_at)))}: ${indentLines(body)}`;

/** The newest comments go along as far as there is room. `instructions` are those of the agent that the task is given to. */
export function writeTaskGoal(
  { item, is_from_outside }: Pick<WorkItemDetails, "item" | "is_from_outside">,
  comments: readonly WorkComment[],
  instructions = "",
): string {
  const read = (text: string) => indentLines(is_from_outside ? holdBackTricks(text, []) : text);
  const task = [
    // The result is found again by its first words.
    `${read(item.title)} (Do this task, and give its result as your answer.)`,
    ...(instructions ? [`Your instructions: ${indentLines(instructions)}`] : []),
    ...describeTask(item).map(read),
  ].join("\n\n");
  if (task.length > ROOM) return task.slice(0, ROOM) + CUT;

  let said = "";
  for (const comment of comments.toReversed()) {
    const longer = writeComment(comment) + said;
    if (task.length + longer.length > ROOM) return task + OLDER + said;
    said = longer;
  }
  return task + said;
}
