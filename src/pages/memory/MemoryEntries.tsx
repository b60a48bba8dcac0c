/** Imports. */
export default function MemoryEntries() {
  return (
    <div className="page">
      <h1 className="title">Imports</h1>
    </div>
  );
}
