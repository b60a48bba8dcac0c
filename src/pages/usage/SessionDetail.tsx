/** Cost of this answer. */
export default function SessionDetail() {
  return (
    <div className="page">
      <h1 className="title">Cost of this answer</h1>
    </div>
  );
}
