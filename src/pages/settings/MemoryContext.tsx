/** Retrieval. */
export default function MemoryContext() {
  return (
    <div className="page">
      <h1 className="title">Retrieval</h1>
    </div>
  );
}
