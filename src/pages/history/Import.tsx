/** Import history. */
export default function Import() {
  return (
    <div className="page">
      <h1 className="title">Import history</h1>
    </div>
  );
}
