/** Works out a project's plan from its tasks and what they wait for, in one sort and a few passes. */
import type { CapacityRow, GroupProgress, WorkMilestone, WorkPlan } from "#common/api/work/tasks.ts";
import { groupBy } from "#common/figures.ts";
import { DAY_MS, readWallClock } from "#common/periods.ts";
import { isCalendarDay, rankOfPriority } from "#common/work.ts";
import type { Item } from "./items.ts";

const WINDOW_MS = 14 * DAY_MS;
/** An assignee has too much with more open tasks than this, or more that are overdue or due within the window. */
const CAPACITY = { open: 10, due: 5 };

export type SavedGroup = WorkMilestone & { readonly id: string };
type BlockersOf = (id: string) => readonly string[];

/** A task that is due on a day has all of that day, where its reader is. Days are stored as their midnight in UTC. */
function createOverdueTest(now: number, timezone: string): (item: Item) => boolean {
  const wallClock = readWallClock(now, timezone);
  return ({ due_at }) => {
    // Without a due date this is NaN, and both comparisons below are false, so such a task is
    // never overdue.
    const due = Date.parse(due_at ?? "");
    // A task due on the 10th becomes overdue when the reader's clock shows midnight of the 11th.
    // One with a time of day is overdue from that very moment, in every timezone.
    return isCalendarDay(due) ? wallClock >= due + DAY_MS : now >= due;
  };
}

const compareTexts = (a: string, b: string) => Number(a > b) - Number(a < b);

/** By due date and then priority, but each task after all that it waits for. No recursion: a chain can be long. */
function orderWork(open: readonly Item[], blockersOf: BlockersOf): Item[] {
  const unplaced = new Map(open.map((item) => [item.id, item]));
  const entered = new Set<string>();
  const order: Item[] = [];
  // Reversed because pop takes from the end: the earliest due date comes out first. "9999" puts
  // tasks without a date last.
  const stack = open
    .toSorted(
      (a, b) =>
        compareTexts(a.due_at ?? "9999", b.due_at ?? "9999") ||
        rankOfPriority(a.priority) - rankOfPriority(b.priority),
    )
    .map(({ id }) => id)
    .reverse();
  for (let id = stack.pop(); id !== undefined; id = stack.pop()) {
    const item = unplaced.get(id);
    // Skips what is already placed, and blockers that are not among the open tasks given here.
    if (!item) continue;
    // The second visit: by now all that was pushed above this task has been handled. If A waits
    // for B, A is pushed again with B on top, so B is placed first and then A.
    if (entered.has(id)) {
      order.push(item);
      unplaced.delete(id);
    } else {
      entered.add(id);
      // Its own id goes below its blockers and so comes up again after them. Since a task is
      // entered once, the loop ends even if tasks waited for each other.
      stack.push(id, ...blockersOf(id));
    }
  }
  return order;
}

/** Empty where no task waits for another. */
function findLongestChain(order: readonly Item[], blockersOf: BlockersOf): string[] {
  type Link = { id: string; length: number; before: Link | undefined };
  // On equal lengths the first one stays, so the earlier task in the order wins.
  const longer = (a: Link | undefined, b: Link | undefined) => ((b?.length ?? 0) > (a?.length ?? 0) ? b : a);
  const links = new Map<string, Link>();
  for (const { id } of order) {
    // Relies on the order: the links of all listed blockers exist already. A blocker outside the
    // list has none and adds no length.
    const before = blockersOf(id)
      .map((blocker) => links.get(blocker))
      .reduce(longer, undefined);
    // The length counts tasks. If B waits for A, and C for both, they get 1, 2 and 3, and C points
    // back to B.
    links.set(id, { id, length: (before?.length ?? 0) + 1, before });
  }
  const chain: string[] = [];
  // Walks back from the end of the longest chain, hence the reversal below, which puts the task to
  // do first at the front.
  for (let link = [...links.values()].reduce(longer, undefined); link; link = link.before)
    chain.push(link.id);
  return chain.length > 1 ? chain.reverse() : [];
}

function sumCapacity(open: readonly Item[], isOverdue: (item: Item) => boolean, now: number): CapacityRow[] {
  const groups = groupBy(open, ({ assignment }) => `${assignment.kind} ${assignment.ref ?? ""}`);
  return [...groups.values()].map((items) => {
    // Each group was made by at least one task, so the first exists, and all in it share kind and
    // ref.
    const { assignment } = items[0];
    const overdue = items.filter(isOverdue).length;
    // Has no lower bound, so overdue tasks are included. With 7 due of which 3 are overdue,
    // due_in_window is 4, while over_capacity compares all 7 with the limit.
    const due = items.filter(({ due_at }) => Date.parse(due_at ?? "") <= now + WINDOW_MS).length;
    return {
      ...assignment,
      open_items: items.length,
      due_in_window: due - overdue,
      overdue,
      over_capacity: assignment.kind !== "unassigned" && (items.length > CAPACITY.open || due > CAPACITY.due),
    };
  });
}

function sumGroups(
  kind: SavedGroup["kind"],
  items: readonly Item[],
  saved: readonly SavedGroup[],
): GroupProgress[] {
  // Keyed by name, which is how labels refer to a group. Saved groups are entered first and so
  // appear even without tasks.
  const groups = new Map<string, GroupProgress>();
  for (const { kind: savedKind, id, name, due_at } of saved)
    if (savedKind === kind) groups.set(name, { id, name, due_at, done: 0, total: 0 });
  for (const { labels, business_status } of items)
    for (const label of labels) {
      // For the kind "milestone", the label "milestone: Beta" gives "Beta". Other labels and blank
      // names are passed over.
      const name = label.startsWith(`${kind}:`) ? label.slice(kind.length + 1).trim() : "";
      if (name === "") continue;
      // A name that only labels mention gets a group too, without id or due date.
      const group = groups.get(name) ?? { name, due_at: null, done: 0, total: 0 };
      groups.set(name, {
        ...group,
        total: group.total + 1,
        done: group.done + Number(business_status === "done"),
      });
    }
  return [...groups.values()];
}

export function buildPlan(
  items: readonly Item[],
  openBlockers: ReadonlyMap<string, readonly string[]>,
  groups: readonly SavedGroup[],
  { now, timezone }: { now: number; timezone: string },
): Omit<WorkPlan, "truncated"> {
  const isOverdue = createOverdueTest(now, timezone);
  const blockersOf: BlockersOf = (id) => openBlockers.get(id) ?? [];
  // Only the groups below count finished tasks, for their progress. Everything else is worked out
  // from the open ones.
  const open = items.filter(({ business_status }) => business_status !== "done");
  const order = orderWork(open, blockersOf);
  // A task counts as blocked even if its blocker is not among the items. Without a due date it has
  // no start either.
  const timeline = order.map((item) => ({
    id: item.id,
    title: item.title,
    start_at: item.due_at && item.created_at,
    due_at: item.due_at,
    blocked: blockersOf(item.id).length > 0,
    overdue: isOverdue(item),
  }));
  return {
    summary: {
      open: open.length,
      blocked: timeline.filter(({ blocked }) => blocked).length,
      overdue: timeline.filter(({ overdue }) => overdue).length,
      unscheduled: timeline.filter(({ due_at }) => !due_at).length,
    },
    timeline,
    critical_path: findLongestChain(order, blockersOf),
    capacity: sumCapacity(open, isOverdue, now),
    milestones: sumGroups("milestone", items, groups),
    cycles: sumGroups("cycle", items, groups),
  };
}
