/** Routines. */
export default function Routines() {
  return (
    <div className="page">
      <h1 className="title">Routines</h1>
    </div>
  );
}
