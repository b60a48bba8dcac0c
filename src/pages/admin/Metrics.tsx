/** Metrics. */
export default function Metrics() {
  return (
    <div className="page">
      <h1 className="title">Metrics</h1>
    </div>
  );
}
