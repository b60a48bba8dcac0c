/** A room's entries as notes on the canvas, and their places. */
import { convertToExcalidrawElements, FONT_FAMILY } from "@excalidraw/excalidraw";
import type { ExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import type { BinaryFiles } from "@excalidraw/excalidraw/types";
import type { RoomEntry } from "#common/api/people/rooms.ts";
import type { CanvasPositions } from "../api.ts";

const CANVAS_ENTRY_KINDS = [
  "message",
  "text",
  "paste",
  "attach-convo",
  "attach-memory",
  "decision",
  "action",
];
const COLORS = new Map([
  ["decision", "#bbf7d0"],
  ["action", "#bfdbfe"],
]);
/** The size of the desktop window's notes, for which the service lays them out. The stream has the whole text. */
const NOTE = { width: 224, height: 88 };
const SHOWN_LENGTH = 160;

const NOTE_PREFIX = "shape:entry-";
const shapeIdOf = (entry: RoomEntry) => `${NOTE_PREFIX}${entry.id}`;

/** What the user has drawn or written on the canvas. It belongs to no entry, so the room doesn't know it. */
export const listOwnShapes = (shapes: readonly ExcalidrawElement[]): ExcalidrawElement[] =>
  shapes.filter(
    (shape) =>
      !shape.isDeleted &&
      !shape.id.startsWith(NOTE_PREFIX) &&
      !(shape.type === "text" && shape.containerId?.startsWith(NOTE_PREFIX)),
  );

/**
 * The pictures among one's own shapes, which the kit keeps apart. While they are the `kept` ones, it is the same object, so
 * that a stroke writes none of them again.
 */
export function listOwnPictures(
  own: readonly ExcalidrawElement[],
  files: BinaryFiles,
  kept: BinaryFiles | undefined,
): BinaryFiles | undefined {
  const found = own.flatMap((shape) => {
    const id = shape.type === "image" ? shape.fileId : null;
    const file = id ? (files[id] ?? kept?.[id]) : undefined;
    return file ? [[file.id, file] as const] : [];
  });
  const pictures: BinaryFiles = Object.fromEntries(found);
  const ids = Object.keys(pictures);
  if (ids.length === 0) return undefined;
  const isKept = kept && Object.keys(kept).length === ids.length && ids.every((id) => id in kept);
  return isKept ? kept : pictures;
}

const shorten = (text: string) => (text.length > SHOWN_LENGTH ? `${text.slice(0, SHOWN_LENGTH)}…` : text);

/** By the id of its note. */
export type NoteTexts = Readonly<Record<string, string>>;

/** The texts of notes that the user has changed on the canvas, with the `kept` ones of notes that don't stand there yet. */
export function listChangedTexts(
  shapes: readonly ExcalidrawElement[],
  entries: readonly RoomEntry[],
  kept: NoteTexts,
): NoteTexts | undefined {
  const present = new Set(shapes.map(({ id }) => id));
  const waiting = Object.entries(kept).filter(([id]) => !present.has(id));
  const written = new Map(entries.map((entry) => [shapeIdOf(entry), shorten(entry.body)]));
  const changed = shapes.flatMap((shape) => {
    if (shape.isDeleted || shape.type !== "text" || !shape.containerId) return [];
    const text = written.get(shape.containerId);
    return text === undefined || text === shape.originalText ? [] : [[shape.containerId, shape.originalText]];
  });
  const all = [...waiting, ...changed];
  return all.length > 0 ? Object.fromEntries(all) : undefined;
}

function entryToNoteShape(entry: RoomEntry, texts: NoteTexts) {
  const { id: entryId, kind, body, metadata } = entry;
  const text = texts[shapeIdOf(entry)] ?? shorten(body);
  return {
    type: "rectangle",
    id: shapeIdOf(entry),
    ...metadata.canvas,
    ...NOTE,
    backgroundColor: COLORS.get(kind) ?? "#fef08a",
    fillStyle: "solid",
    strokeWidth: 1,
    roughness: 0,
    customData: { entryId, kind },
    // A font of the system: the kit measures a new text without waiting for one of its own.
    label: { text, fontSize: 14, fontFamily: FONT_FAMILY.Helvetica },
  } as const;
}

/** The shapes with a note for each entry that lacks one. Nothing that stands there is moved. */
export function addMissingNotes(
  shapes: readonly ExcalidrawElement[],
  entries: readonly RoomEntry[],
  texts: NoteTexts,
) {
  const present = new Set(shapes.map(({ id }) => id));
  const missing = entries.filter(
    (entry) => CANVAS_ENTRY_KINDS.includes(entry.kind) && !present.has(shapeIdOf(entry)),
  );
  if (missing.length === 0) return shapes;
  return [
    ...shapes,
    ...convertToExcalidrawElements(
      missing.map((entry) => entryToNoteShape(entry, texts)),
      { regenerateIds: false },
    ),
  ];
}

type Places = ReadonlyMap<string, RoomEntry["metadata"]["canvas"]>;

/** The shapes without the notes whose entries have been deleted since. */
export function dropDeletedNotes(
  shapes: readonly ExcalidrawElement[],
  entries: readonly RoomEntry[],
  before: Places,
): readonly ExcalidrawElement[] {
  const present = new Set(entries.map(({ id }) => id));
  const gone = new Set([...before.keys()].flatMap((id) => (present.has(id) ? [] : `${NOTE_PREFIX}${id}`)));
  if (gone.size === 0) return shapes;
  return shapes.filter(
    (shape) => !gone.has(shape.id) && !(shape.type === "text" && gone.has(shape.containerId ?? "")),
  );
}

/** The shapes where others have moved the notes since. A note that the user has moved meanwhile stays. */
export function followMovedNotes(
  shapes: readonly ExcalidrawElement[],
  entries: readonly RoomEntry[],
  before: Places,
): readonly ExcalidrawElement[] {
  const byId = new Map(shapes.map((shape) => [shape.id, shape]));
  const shifts = new Map<string, { x: number; y: number }>();
  for (const entry of entries) {
    const [shape, was, is] = [byId.get(shapeIdOf(entry)), before.get(entry.id), entry.metadata.canvas];
    if (shape && was && shape.x === was.x && shape.y === was.y && (was.x !== is.x || was.y !== is.y))
      shifts.set(shape.id, { x: is.x - was.x, y: is.y - was.y });
  }
  if (shifts.size === 0) return shapes;
  return shapes.map((shape) => {
    // A note's text is a shape of its own.
    const shift = shifts.get(shape.id) ?? shifts.get((shape.type === "text" && shape.containerId) || "");
    if (!shift) return shape;
    return { ...shape, x: shape.x + shift.x, y: shape.y + shift.y, version: shape.version + 1 };
  });
}

/** The notes that stand elsewhere than their entries say. Only the user's changes can bring that about. */
export function listMovedNotes(
  shapes: readonly ExcalidrawElement[],
  entries: readonly RoomEntry[],
): CanvasPositions {
  const byId = new Map(shapes.map((shape) => [shape.id, shape]));
  return entries.flatMap((entry) => {
    const [shape, saved] = [byId.get(shapeIdOf(entry)), entry.metadata.canvas];
    if (!shape || shape.isDeleted || (shape.x === saved.x && shape.y === saved.y)) return [];
    return [{ entryId: entry.id, x: shape.x, y: shape.y }];
  });
}
