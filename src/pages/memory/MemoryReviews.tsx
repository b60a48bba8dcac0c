/** Reviews. */
export default function MemoryReviews() {
  return (
    <div className="page">
      <h1 className="title">Reviews</h1>
    </div>
  );
}
