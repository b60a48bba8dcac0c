/** Cost versus quality. */
export default function CostVsQuality() {
  return (
    <div className="page">
      <h1 className="title">Cost versus quality</h1>
    </div>
  );
}
