/** Library. */
export default function NewLibrary() {
  return (
    <div className="page">
      <h1 className="title">Library</h1>
    </div>
  );
}
