/** The tasks as five columns of cards, or as a plain list. */
import { ArrowLeft, ArrowRight, ChevronDown, ChevronRight } from "lucide-react";
import { type DragEvent, useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import type { WorkItem } from "#common/api/work/tasks.ts";
import type { WorkStatus } from "#common/work.ts";
import { Card, cx, IconButton, SvgIcon, useWidth } from "#ui/index.ts";
import { useShortened } from "../../useShortened.tsx";
import { useMayWrite } from "../../WritersOnly.tsx";
import { formatDueDate } from "../plan/timeline.ts";
import {
  adjacentStatus,
  groupItemsByStatus,
  type Labels,
  labelOf,
  personOf,
  WORK_PRIORITIES,
  WORK_STATUSES,
  workPath,
} from "../workItems.ts";
import "./board.css";

/**
 * Draws tasks either as a board with one column per status or as a flat list. `Columns` groups the
 * items, `ColumnCards` shortens each group and `WorkCard` offers the moves, by dragging or by
 * arrow buttons. Both ways end in the caller's `onMove`, but the buttons pass through
 * `moveByButton`, which remembers the card so that an effect can return the keyboard's focus to
 * it. The tasks themselves stay with the caller; the board keeps just what is folded, the column
 * under a drag and the remembered move.
 */
const ASSIGNEE_TEXTS: Labels = [
  ["human", "Assigned to a person"],
  ["agent", "Assigned to an agent"],
  ["workflow", "Assigned to a workflow"],
];
/**
 * A name from `personOf` wins over the kind. Without one, the kind "agent" gives "Assigned to an
 * agent", and a missing or unlisted kind ends as "Not assigned".
 */
const describeAssignee = (item: WorkItem) =>
  personOf(item)
    ? `Assigned to ${personOf(item)}`
    : (labelOf(ASSIGNEE_TEXTS, item.assignment?.kind) ?? "Not assigned");

interface BoardProps {
  items: readonly WorkItem[];
  /**
   * While this is true, cards can't be dragged and their arrows are disabled. The focus effect in
   * `Columns` also waits for it to become false.
   */
  isMoving: boolean;
  onMove(itemId: string, to: WorkStatus): void;
}

interface WorkCardProps extends Omit<BoardProps, "items"> {
  item: WorkItem;
  mayWrite: boolean;
}

function WorkCard({ item, mayWrite, isMoving, onMove }: WorkCardProps) {
  const { id, title, business_status: status } = item;
  // A task that is done gets neither arrows nor dragging, even for a writer. The run panel of the
  // task has its own button to reopen it.
  const mayMove = mayWrite && status !== "done";
  // Either may be undefined at an end of the row. The arrow is then disabled, and its label says
  // why instead of naming a column.
  const [previous, next] = [adjacentStatus(status, -1), adjacentStatus(status, 1)];
  function startDrag({ dataTransfer }: DragEvent) {
    // The drop handler in `Columns` reads the id back under this same type, so the two must change
    // together.
    dataTransfer.setData("text/plain", id);
    dataTransfer.effectAllowed = "move";
  }
  return (
    <Card
      as="li"
      padding="sm"
      className="work-card"
      data-item={id}
      draggable={mayMove && !isMoving}
      onDragStart={startDrag}
    >
      <Link to={workPath(item.project_id, id)} draggable={false}>
        {title}
      </Link>
      <p className="note">
        {labelOf(WORK_PRIORITIES, item.priority)} priority · {describeAssignee(item)}
      </p>
      {item.due_at && <p className="note">Due {formatDueDate(item.due_at)}</p>}
      {mayMove && (
        <div className="work-card__moves">
          <IconButton
            icon={ArrowLeft}
            label={
              previous
                ? `Move ${title} back to ${labelOf(WORK_STATUSES, previous)}`
                : `${title} is already in the first column`
            }
            disabled={!previous || isMoving}
            onClick={() => previous && onMove(id, previous)}
          />
          <IconButton
            icon={ArrowRight}
            label={
              next
                ? `Move ${title} forward to ${labelOf(WORK_STATUSES, next)}`
                : `${title} is already in the last column you can move to`
            }
            disabled={!next || isMoving}
            onClick={() => next && onMove(id, next)}
          />
        </div>
      )}
    </Card>
  );
}

/** Below this the columns stand under each other. */
const SIDE_BY_SIDE_PX = 700;
/** A column with more cards begins folded there, so that the next one is in reach. */
const FOLDED_FROM = 5;

interface ColumnCardsProps extends BoardProps {
  mayWrite: boolean;
}

/**
 * A component of its own because `Columns` maps over the statuses, and a hook such as
 * `useShortened` may not be called inside that loop. What is not `items` goes on to each card
 * unchanged.
 */
function ColumnCards({ items, ...card }: ColumnCardsProps) {
  const { shown, more } = useShortened(items);
  return (
    <>
      <ul>
        {shown.map((item) => (
          <WorkCard key={item.id} item={item} {...card} />
        ))}
      </ul>
      {more}
    </>
  );
}

export function Columns({ items, isMoving, onMove }: BoardProps) {
  const mayWrite = useMayWrite();
  const { ref: board, width } = useWidth<HTMLDivElement>();
  // A width of 0 means not measured yet and counts as side by side. 699 px is stacked, 700 px is
  // not.
  const isStacked = width > 0 && width < SIDE_BY_SIDE_PX;
  /** The columns that the user has folded or opened. */
  const [folded, setFolded] = useState<Partial<Record<WorkStatus, boolean>>>({});
  // Marks the column under a dragged card. It is set on each dragover and cleared when the drag
  // leaves or drops.
  const [dropTarget, setDropTarget] = useState<WorkStatus>();
  // A ref and not state, because remembering a move should not cause a render. It is filled by
  // `moveByButton` and emptied by the effect below.
  const moved = useRef<{ id: string; to: WorkStatus }>(undefined);
  const groups = groupItemsByStatus(items);

  // A card is built anew in its next column, and the keyboard's focus goes with it.
  useEffect(() => {
    // The effect has no dependency list and so runs after every render. It has to leave early
    // unless a move by button is waiting and the move is over.
    if (isMoving || !moved.current) return;
    const { id, to } = moved.current;
    // Compares the ids in code instead of building a selector from one, so an id needs no
    // escaping.
    const card = [...(board.current?.querySelectorAll("li") ?? [])].find(
      ({ dataset }) => dataset.item === id,
    );
    // A folded or shortened column may not show it, and then gets the focus on its own button.
    const column = board.current?.querySelector(`[data-status="${to}"]`);
    // First choice is the card's own link. Otherwise it is the first button directly in the
    // column's heading or in the section itself, which is the fold button if the heading has one.
    const target =
      card?.querySelector("a") ?? column?.querySelector<HTMLElement>(":is(h2, section) > button");
    // When the focused button vanishes with its old card, the browser falls back to the body. If
    // the user has meanwhile focused something else, it is left there.
    if (document.activeElement === document.body) target?.focus();
    // Forgotten even when no target was found, or a later render could pull the focus to an old
    // move.
    moved.current = undefined;
  });
  // The move is noted before `onMove`, so that it is there for the renders that follow. A drop
  // calls `onMove` directly and leaves the focus alone.
  function moveByButton(id: string, to: WorkStatus) {
    moved.current = { id, to };
    onMove(id, to);
  }

  return (
    <div className={cx("work-board", isStacked && "work-board--stacked")} ref={board}>
      {WORK_STATUSES.map(([status, label]) => {
        const ofColumn = groups[status];
        // The user's own choice goes first. Without one, a column of 5 cards begins open and one
        // of 6 folded. Side by side nothing is folded, though the choices are kept for when the
        // board is stacked again.
        const isFolded = isStacked && (folded[status] ?? ofColumn.length > FOLDED_FROM);
        const heading = `${label} (${ofColumn.length})`;
        return (
          <section
            key={status}
            aria-label={label}
            data-status={status}
            className={cx("work-column", dropTarget === status && "work-column--target")}
            onDragOver={(event) => {
              // Browsers refuse a drop on an element unless its dragover is cancelled.
              event.preventDefault();
              setDropTarget(status);
            }}
            onDragLeave={() => setDropTarget(undefined)}
            onDrop={(event) => {
              // Keeps the browser from handling the dropped text in its own way.
              event.preventDefault();
              // A drop is not followed by a dragleave, so the mark has to be taken off here too.
              setDropTarget(undefined);
              onMove(event.dataTransfer.getData("text/plain"), status);
            }}
          >
            <h2 className="heading">
              {isStacked && ofColumn.length > 0 ? (
                <button
                  type="button"
                  className="work-column__fold"
                  aria-expanded={!isFolded}
                  onClick={() => setFolded({ ...folded, [status]: !isFolded })}
                >
                  <SvgIcon of={isFolded ? ChevronRight : ChevronDown} small /> {heading}
                </button>
              ) : (
                heading
              )}
            </h2>
            {!isFolded && (
              <ColumnCards items={ofColumn} mayWrite={mayWrite} isMoving={isMoving} onMove={moveByButton} />
            )}
          </section>
        );
      })}
    </div>
  );
}

/**
 * The view without moves, which is why it takes nothing but the items. With no columns to tell the
 * status, each row carries it as a badge.
 */
export function ItemList({ items }: Pick<BoardProps, "items">) {
  const { shown, more } = useShortened(items);
  return (
    <>
      <ul className="ruled-list">
        {shown.map((item) => (
          <li key={item.id}>
            <p className="ruled-list__main">
              <Link to={workPath(item.project_id, item.id)}>{item.title}</Link>
            </p>
            <span className="badge">{labelOf(WORK_STATUSES, item.business_status)}</span>
            <span className="note">{describeAssignee(item)}</span>
            {item.due_at && <span className="note">Due {formatDueDate(item.due_at)}</span>}
          </li>
        ))}
      </ul>
      {more}
    </>
  );
}
