/** Rooms. */
export default function Rooms() {
  return (
    <div className="page">
      <h1 className="title">Rooms</h1>
    </div>
  );
}
