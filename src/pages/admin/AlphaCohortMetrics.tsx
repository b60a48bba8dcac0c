/** Alpha cohort. */
export default function AlphaCohortMetrics() {
  return (
    <div className="page">
      <h1 className="title">Alpha cohort</h1>
    </div>
  );
}
