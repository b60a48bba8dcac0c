/** Spend by context. */
export default function ByContext() {
  return (
    <div className="page">
      <h1 className="title">Spend by context</h1>
    </div>
  );
}
