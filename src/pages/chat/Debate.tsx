/** Debate. */
export default function Debate() {
  return (
    <div className="page">
      <h1 className="title">Debate</h1>
    </div>
  );
}
