/** Where notes lie on a room's canvas: side by side in columns, none on another. Sizes are those of the window's notes. */
export interface Place {
  readonly x: number;
  readonly y: number;
}
export interface LaidNote extends Place {
  readonly content: string;
}

const EDGE = 16;
const GAP = 12;
const NOTE_WIDTH = 224;
const COLUMN_WIDTH = NOTE_WIDTH + GAP;
const COLUMNS = 4;
const CHARACTERS_IN_LINE = 24;
/** A note grows no higher than that. */
const MOST_LINES = 6;

const heightOf = (content: string): number => {
  const lines = content
    .slice(0, MOST_LINES * CHARACTERS_IN_LINE)
    .split("\n")
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / CHARACTERS_IN_LINE)), 0);
  return Math.min(192, 72 + 22 * lines);
};
const below = ({ content, y }: LaidNote) => y + heightOf(content) + GAP;

/** The highest free place. */
export function findFreePlace(notes: readonly LaidNote[]): Place {
  const places = Array.from({ length: COLUMNS }, (_, column) => {
    const x = EDGE + column * COLUMN_WIDTH;
    const inTheWay = notes.filter((note) => Math.abs(note.x - x) < NOTE_WIDTH);
    return { x, y: Math.max(EDGE, ...inTheWay.map(below)) };
  });
  return places.reduce((best, place) => (place.y < best.y ? place : best));
}

/** One column for each group, under the note that names them. */
export function groupPlaces<Note extends LaidNote>(title: string, groups: readonly (readonly Note[])[]) {
  const top = { x: EDGE, y: EDGE };
  return {
    title: top,
    notes: groups.flatMap((notes, column) => {
      let y = below({ content: title, ...top });
      return notes.map((note): Note => {
        const laid = { ...note, x: EDGE + column * COLUMN_WIDTH, y };
        y = below(laid);
        return laid;
      });
    }),
  };
}
