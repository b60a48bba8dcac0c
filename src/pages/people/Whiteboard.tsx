/** Whiteboard. */
export default function Whiteboard() {
  return (
    <div className="page">
      <h1 className="title">Whiteboard</h1>
    </div>
  );
}
