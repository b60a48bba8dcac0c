/** Contributor. */
export default function Contributor() {
  return (
    <div className="page">
      <h1 className="title">Contributor</h1>
    </div>
  );
}
