/** The tasks as five columns of cards, or as a plain list. */
import { ArrowLeft, ArrowRight } from "lucide-react";
import { type DragEvent, useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import type { WorkItem } from "#common/api/work/tasks.ts";
import type { WorkStatus } from "#common/work.ts";
import { Card, cx, IconButton } from "#ui/index.ts";
import { useMayWrite } from "../../WritersOnly.tsx";
import {
  adjacentStatus,
  groupItemsByStatus,
  type Labels,
  labelOf,
  WORK_PRIORITIES,
  WORK_STATUSES,
  workPath,
} from "../workItems.ts";
import "./board.css";

const ASSIGNEE_TEXTS: Labels = [
  ["human", "Assigned to a person"],
  ["agent", "Assigned to an agent"],
  ["workflow", "Assigned to a workflow"],
];
const describeAssignee = ({ assignment }: WorkItem) =>
  labelOf(ASSIGNEE_TEXTS, assignment?.kind) ?? "Not assigned";

interface BoardProps {
  items: readonly WorkItem[];
  isMoving: boolean;
  onMove(itemId: string, to: WorkStatus): void;
}

interface WorkCardProps extends Omit<BoardProps, "items"> {
  item: WorkItem;
  mayWrite: boolean;
}

function WorkCard({ item, mayWrite, isMoving, onMove }: WorkCardProps) {
  const { id, title, business_status: status } = item;
  const mayMove = mayWrite && status !== "done";
  const [previous, next] = [adjacentStatus(status, -1), adjacentStatus(status, 1)];
  function startDrag({ dataTransfer }: DragEvent) {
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

export function Columns({ items, isMoving, onMove }: BoardProps) {
  const mayWrite = useMayWrite();
  const [dropTarget, setDropTarget] = useState<WorkStatus>();
  const [board, movedId] = [useRef<HTMLDivElement>(null), useRef("")];
  const groups = groupItemsByStatus(items);

  // A card is built anew in its next column, and the keyboard's focus goes with it.
  useEffect(() => {
    if (isMoving || !movedId.current) return;
    const card = [...(board.current?.querySelectorAll("li") ?? [])].find(
      ({ dataset }) => dataset.item === movedId.current,
    );
    if (document.activeElement === document.body) card?.querySelector("a")?.focus();
    movedId.current = "";
  });
  function moveByButton(id: string, to: WorkStatus) {
    movedId.current = id;
    onMove(id, to);
  }

  return (
    <div className="work-board" ref={board}>
      {WORK_STATUSES.map(([status, label]) => (
        <section
          key={status}
          aria-label={label}
          className={cx("work-column", dropTarget === status && "work-column--target")}
          onDragOver={(event) => {
            event.preventDefault();
            setDropTarget(status);
          }}
          onDragLeave={() => setDropTarget(undefined)}
          onDrop={(event) => {
            event.preventDefault();
            setDropTarget(undefined);
            onMove(event.dataTransfer.getData("text/plain"), status);
          }}
        >
          <h2 className="heading">
            {label} ({groups[status].length})
          </h2>
          <ul>
            {groups[status].map((item) => (
              <WorkCard
                key={item.id}
                item={item}
                mayWrite={mayWrite}
                isMoving={isMoving}
                onMove={moveByButton}
              />
            ))}
          </ul>
        </section>
      ))}
    </div>
  );
}

export function ItemList({ items }: Pick<BoardProps, "items">) {
  return (
    <ul className="ruled-list">
      {items.map((item) => (
        <li key={item.id}>
          <p className="ruled-list__main">
            <Link to={workPath(item.project_id, item.id)}>{item.title}</Link>
          </p>
          <span className="badge">{labelOf(WORK_STATUSES, item.business_status)}</span>
          <span className="note">{describeAssignee(item)}</span>
        </li>
      ))}
    </ul>
  );
}
