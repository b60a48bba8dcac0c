/** Context scope. */
export default function PromotionQueue() {
  return (
    <div className="page">
      <h1 className="title">Context scope</h1>
    </div>
  );
}
