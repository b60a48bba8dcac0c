/** The Brel actions that a pack or a playbook step can bind. */

export type SideEffectRule = "allow" | "confirm";

export interface BrelAction {
  readonly name: string;
  readonly ref: string;
  readonly description: string;
  readonly sideEffects: readonly string[];
  /**
   * `toggleBinding` records "confirm" for an action that leaves this out.
   */
  readonly onSideEffect?: SideEffectRule;
}

/** A playbook step holds bare names, a pack holds records. */
export type BrelActionBinding =
  | string
  | {
      readonly name: string;
      readonly ref?: string;
      readonly side_effects?: readonly string[];
      readonly on_side_effect?: string;
    };

/**
 * Names must differ, since bindings are compared by name alone. The entries that write files or
 * start processes ask first.
 */
export const BREL_ACTION_CATALOGUE: readonly BrelAction[] = [
  {
    name: "search_web",
    ref: "./actions/search-web.brel.json",
    description: "Search the web and return top citations across vendor boundaries.",
    sideEffects: ["network"],
    onSideEffect: "allow",
  },
  {
    name: "read_context_memory",
    ref: "./actions/read-context-memory.brel.json",
    description: "Query local and workspace Tesk v1.0.0 memory segments.",
    sideEffects: ["database_read"],
    onSideEffect: "allow",
  },
  {
    name: "write_report",
    ref: "./actions/write-report.brel.json",
    description: "Write synthesized report or artifact to local workspace files.",
    sideEffects: ["file_write"],
    onSideEffect: "confirm",
  },
  {
    name: "execute_shell_task",
    ref: "./actions/execute-shell-task.brel.json",
    description: "Run a bounded command or script in a local process.",
    sideEffects: ["process"],
    onSideEffect: "confirm",
  },
];

/**
 * Makes a bare name and a record of the same action comparable.
 */
export const bindingName = (binding: BrelActionBinding): string =>
  typeof binding === "string" ? binding : binding.name;

/** A new binding takes the form of the first one. */
export function toggleBinding(
  selected: readonly BrelActionBinding[],
  action: BrelAction,
): BrelActionBinding[] {
  const { name, ref, sideEffects, onSideEffect = "confirm" } = action;
  const others = selected.filter((binding) => bindingName(binding) !== name);
  // Fewer entries mean that the action was bound, so this call unbinds it, along with any
  // duplicates of its name.
  if (others.length < selected.length) return others;
  const record = { name, ref, side_effects: sideEffects, on_side_effect: onSideEffect };
  // An empty selection has no first entry and gets a record. From ["search_web"], toggling
  // `write_report` gives ["search_web", "write_report"]. The list passed in stays unchanged, as
  // callers may still hold it.
  return [...selected, typeof selected[0] === "string" ? name : record];
}
