/** Starter sets of tasks. */

interface Template {
  /**
   * Stands in the path that creates the set, as in `templates/launch/instantiate`, so renaming one
   * breaks the callers that spell it out.
   */
  readonly key: string;
  readonly title: string;
  readonly description: string;
  /** `after` holds the positions of the tasks that this one waits for. */
  readonly tasks: readonly (readonly [title: string, dueInDays: number, after: readonly number[]])[];
}

/**
 * Positions count from 0 within a set, so inserting a task shifts every later number in `after`.
 * In "launch", `[2, 3]` makes the announcement on day 21 wait for the draft (day 10) and the check
 * (day 17): each task waits only for earlier ones, and none is due before those.
 */
export const TEMPLATES: readonly Template[] = [
  {
    key: "launch",
    title: "Launch something new",
    description: "From the goal to the announcement, over three weeks.",
    tasks: [
      ["Write down the goal and who it is for", 2, []],
      ["List what must be ready for the launch", 5, [0]],
      ["Draft the announcement", 10, [0]],
      ["Check everything on the list", 17, [1]],
      ["Publish the announcement", 21, [2, 3]],
    ],
  },
  {
    key: "research",
    title: "Research a question",
    description: "Collect sources, compare them and recommend, within ten days.",
    tasks: [
      ["State the question and what a good answer holds", 1, []],
      ["Collect sources", 4, [0]],
      ["Compare the findings", 7, [1]],
      ["Write the recommendation", 10, [2]],
    ],
  },
  {
    key: "weekly-review",
    title: "Weekly review",
    description: "Look back at the week and plan the next.",
    tasks: [
      ["Sum up what was finished", 5, []],
      ["List what is stuck, and why", 5, []],
      ["Choose next week's three priorities", 7, [0, 1]],
    ],
  },
];
