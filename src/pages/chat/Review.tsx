/** Review. */
export default function Review() {
  return (
    <div className="page">
      <h1 className="title">Review</h1>
    </div>
  );
}
