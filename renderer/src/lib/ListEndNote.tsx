/** Says that a list is full: the bridge hands over no more than this many routines, spaces, rooms or whiteboards. */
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
