/** Agents. */
export default function Agents() {
  return (
    <div className="page">
      <h1 className="title">Agents</h1>
    </div>
  );
}
