/** Says that a list is full: the window shows no more routines, spaces, rooms, boards or library texts. */
const LISTED = 100;

export function ListEndNote({
  count,
  noun,
  className = "note",
}: {
  count: number;
  noun: string;
  className?: string;
}) {
  return (
    count >= LISTED && (
      <p className={className}>
        This list shows no more than {LISTED} {noun}.
      </p>
    )
  );
}
