/** Memory library. */
export default function MemoryLibrary() {
  return (
    <div className="page">
      <h1 className="title">Memory library</h1>
    </div>
  );
}
