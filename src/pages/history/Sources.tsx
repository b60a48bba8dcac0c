/** Sources. */
export default function Sources() {
  return (
    <div className="page">
      <h1 className="title">Sources</h1>
    </div>
  );
}
