/** Activity. */
export default function Activity() {
  return (
    <div className="page">
      <h1 className="title">Activity</h1>
    </div>
  );
}
