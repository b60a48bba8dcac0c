/** A duration in a tile. The unit is set small, so that the figure stays on one line. */
export function Milliseconds({ value }: { value: number | undefined }) {
  if (value === undefined) return "—";
  return (
    <>
      {value} <span className="note">milliseconds</span>
    </>
  );
}
