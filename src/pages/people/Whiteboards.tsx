/** Whiteboards. */
export default function Whiteboards() {
  return (
    <div className="page">
      <h1 className="title">Whiteboards</h1>
    </div>
  );
}
