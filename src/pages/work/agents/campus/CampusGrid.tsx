/** The isometric drawing of the campus. The projection is linear, so every shape is drawn around its own origin. */
import { useWidth } from "#ui/index.ts";
import {
  type CampusRoom,
  type CampusRun,
  DESKS_PER_ROOM,
  describeRunCount,
  PROVIDER_FAMILY_LABELS,
  RUN_STATUS_LABELS,
} from "./campusModel.ts";

/**
 * Size of one campus unit in the drawing's own units; the view box then scales the whole to the
 * page.
 */
const UNIT_PX = 15;
/** A room of 10 by 8 units, and the gap to the next. */
const PITCH = { x: 14, y: 12, gap: 4 };
/**
 * Counted in characters, with the ellipsis included.
 */
const NAME_MAX = 18;
/** The longest label, in the drawing's own units. */
const LABEL_WIDTH = 160;

/**
 * A point in campus units: x and y on the ground, z upwards.
 */
type Corner = readonly [x: number, y: number, z: number];

/**
 * Turns campus units into drawing coordinates. The point (10, 8) lands at 2 · 0.866 · 15 = 25.98
 * across and 18 · 0.5 · 15 = 135 down. Height is subtracted because y grows downwards in SVG, so a
 * z of 2 lifts a point by 30.
 */
export const isoProject = (x: number, y: number, z = 0) =>
  [(x - y) * 0.866 * UNIT_PX, (x + y) * 0.5 * UNIT_PX - z * UNIT_PX] as const;
/**
 * The pair turns into "x,y" inside the text, which is the form that `translate` takes.
 */
const moveTo = (x: number, y: number, z = 0) => `translate(${isoProject(x, y, z)})`;
/**
 * Gives the "x,y x,y" list for a polygon's points. The corners have to go round the shape in
 * order, or its sides would cross.
 */
const outline = (...corners: Corner[]) => corners.map((corner) => isoProject(...corner)).join(" ");

/** A level rectangle from one corner to the opposite one. */
const level = (x1: number, y1: number, x2: number, y2: number, z: number) =>
  outline([x1, y1, z], [x2, y1, z], [x2, y2, z], [x1, y2, z]);
/** An upright rectangle over a line on the ground. */
const upright = (x1: number, y1: number, x2: number, y2: number, bottom: number, top: number) =>
  outline([x1, y1, bottom], [x2, y2, bottom], [x2, y2, top], [x1, y1, top]);

/**
 * Draws the person at a desk. Its shapes are in drawing units, not projected, with the ground near
 * 0 and negative y upwards. A run without a provider is shown as "Unknown model" and marked
 * "other".
 */
function CampusFigure({ run: { provider, model, status } }: { run: CampusRun }) {
  const family = provider ? PROVIDER_FAMILY_LABELS[provider] : "Unknown model";
  return (
    <g transform={moveTo(0.9, 1.9)} data-provider={provider ?? "other"}>
      <title>{`${family}${model ? ` · ${model}` : ""} — ${RUN_STATUS_LABELS[status]}`}</title>
      <ellipse className="campus__shadow" cy={2} rx={11.25} ry={5.25} />
      <ellipse className="campus__body" cy={-8.25} rx={9.3} ry={10.2} />
      <circle className="campus__body" cy={-23.25} r={7.2} />
      <circle className="campus__highlight" cx={-2.4} cy={-25.8} r={2.25} />
      <circle className="campus__light campus__badge" data-status={status} cx={8.25} cy={-32.25} r={4.5} />
    </g>
  );
}

/**
 * Places desks three to a row: position 4 is column 1 of row 1, so it stands at (4.3, 5).
 */
function CampusDesk({ position, run }: { position: number; run: CampusRun | undefined }) {
  // Later shapes cover earlier ones in SVG, so the figure, which stands in front of the desk,
  // comes last.
  return (
    <g transform={moveTo(1.3 + 3 * (position % 3), 1.6 + 3.4 * Math.floor(position / 3))}>
      <polygon className="campus__desk-top" points={level(0, 0, 1.8, 1, 0.7)} />
      <polygon className="campus__desk-front" points={upright(0, 1, 1.8, 1, 0, 0.7)} />
      <polygon className="campus__desk-side" points={upright(1.8, 0, 1.8, 1, 0, 0.7)} />
      <polygon className="campus__screen" points={upright(0.5, 0.15, 1.3, 0.15, 0.7, 1.3)} />
      {run && <CampusFigure run={run} />}
    </g>
  );
}

/**
 * Draws the name plate above the room's back corner. It scales around that corner, because the
 * scale comes after the move.
 */
function RoomLabel({ room: { name, runCount, status }, scale }: { room: CampusRoom; scale: number }) {
  // Estimates the plate's width from the number of characters: a name of 5 letters with 12 runs
  // gives 32 + 22 + 14 = 68.
  const width = Math.min(NAME_MAX, name.length) * 6.4 + 22 + 7 * String(runCount).length;
  return (
    <g transform={`${moveTo(0, 0, 3.5)} scale(${scale})`} className="campus__label">
      <rect x={-6} y={-11} width={width} height={18} rx={9} />
      <circle className="campus__light" data-status={status} cx={5} cy={-2} r={4} />
      <text x={14} y={2}>
        {name.length > NAME_MAX ? `${name.slice(0, NAME_MAX - 1)}…` : name}
        <tspan>{`\u00a0\u00a0${runCount}`}</tspan>
      </text>
    </g>
  );
}

const DESKS = Array.from({ length: DESKS_PER_ROOM }, (_, position) => position);

/**
 * Draws one room around its own origin and makes it work as a toggle button. The label for screen
 * readers carries the state that is otherwise shown by colour.
 */
function CampusRoomShape({
  room,
  isSelected,
  onSelect,
}: {
  room: CampusRoom;
  isSelected: boolean;
  onSelect(): void;
}) {
  const waiting = room.approvalCount > 0 ? `, ${room.approvalCount} waiting for approval` : "";
  // Shapes run from back to front, so desks cover floor and walls. The wall screen has a bar for
  // each of the first three runs, with widths of 2.4, 1.92 and 1.44; the width shows the rank, not
  // an amount. A desk without a run stays empty.
  return (
    // biome-ignore lint/a11y/useSemanticElements: SVG has no button element
    <g
      className="campus__room"
      role="button"
      tabIndex={0}
      aria-pressed={isSelected}
      aria-label={`${room.name}: ${RUN_STATUS_LABELS[room.status]}, ${describeRunCount(room.runCount)}${waiting}`}
      onClick={onSelect}
      onKeyDown={(event) => {
        // An SVG group does not react to keys as a real button does, so Enter and the space bar
        // are handled here.
        if (event.key !== "Enter" && event.key !== " ") return;
        // Keeps the space bar from scrolling the page.
        event.preventDefault();
        onSelect();
      }}
    >
      <polygon className="campus__floor" points={level(0, 0, 10, 8, 0)} />
      <polygon className="campus__back-wall" points={upright(0, 0, 10, 0, 0, 2.4)} />
      <polygon className="campus__left-wall" points={upright(0, 0, 0, 8, 0, 2.4)} />
      <polygon className="campus__front-kerb" points={upright(0, 8, 10, 8, 0, 0.45)} />
      <polygon className="campus__right-kerb" points={upright(10, 0, 10, 8, 0, 0.45)} />
      <polygon className="campus__screen" points={upright(6.2, 0, 9.2, 0, 0.9, 2)} />
      {room.runs.slice(0, 3).map(({ runId, status }, row) => (
        <polygon
          key={runId}
          className="campus__bar"
          data-status={status}
          points={upright(6.5, 0, 6.5 + 2.4 * (1 - 0.2 * row), 0, 1.55 - 0.3 * row, 1.7 - 0.3 * row)}
        />
      ))}
      {DESKS.map((position) => (
        <CampusDesk key={position} position={position} run={room.figures[position]} />
      ))}
    </g>
  );
}

/**
 * Lays the rooms out in a grid, row by row, and fits the view box around them.
 */
export function CampusGrid({
  rooms,
  selectedId,
  onSelect,
}: {
  rooms: readonly CampusRoom[];
  selectedId: string;
  onSelect(id: string): void;
}) {
  // As near to a square as possible, with at most three columns: 5 rooms give 3, and 10 rooms also
  // give 3. The lower limit of 1 avoids a division by zero without rooms.
  const columns = Math.min(Math.max(Math.ceil(Math.sqrt(rooms.length)), 1), 3);
  // The gap behind the last room is taken off: three columns are 3 · 14 − 4 = 38 units wide.
  const width = columns * PITCH.x - PITCH.gap;
  const depth = Math.ceil(rooms.length / columns) * PITCH.y - PITCH.gap;
  const { ref, width: shownWidth } = useWidth<SVGSVGElement>();
  // The leftmost point is the front left corner of the grid and the rightmost is the back right
  // one, each with a margin of 20.
  const [left, tip] = [isoProject(0, depth)[0] - 20, isoProject(width, 0)[0] + 20];
  // A narrow drawing shrinks all but the names.
  const labelScale = shownWidth > 0 ? Math.min(Math.max((tip - left) / shownWidth, 1), 2) : 1;
  // The plate of the last room in the back row can reach past the ground. With 38 units and a
  // scale of 1 it may end at 363.72 + 160 = 523.72, beyond the tip at 513.62. The scale is worked
  // out from the tip, not from this value, which itself depends on the scale.
  const right = Math.max(tip, isoProject(width - 10, 0)[0] + LABEL_WIDTH * labelScale);
  // The top leaves room for the name plates above the walls, the bottom ends below the front
  // corner.
  const [top, bottom] = [isoProject(0, 0, 4.8)[1] - 10, isoProject(width, depth)[1] + 20];
  // The order of the rooms matters: rows further down are drawn later and so cover what lies
  // behind them.
  return (
    // biome-ignore lint/a11y/useSemanticElements: the drawing itself is the group
    <svg
      ref={ref}
      className="campus__drawing"
      viewBox={`${left} ${top} ${right - left} ${bottom - top}`}
      role="group"
      aria-label="Agents campus: one room per agent, one figure per recent run"
    >
      <polygon className="campus__ground" points={level(-2, -2, width + 2, depth + 2, 0)} />
      {rooms.map((room, index) => (
        <g
          key={room.id}
          transform={moveTo((index % columns) * PITCH.x, Math.floor(index / columns) * PITCH.y)}
        >
          <CampusRoomShape
            room={room}
            isSelected={room.id === selectedId}
            onSelect={() => onSelect(room.id)}
          />
          <RoomLabel room={room} scale={labelScale} />
        </g>
      ))}
    </svg>
  );
}
