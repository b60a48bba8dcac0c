/** Advanced. */
export default function Advanced() {
  return (
    <div className="page">
      <h1 className="title">Advanced</h1>
    </div>
  );
}
