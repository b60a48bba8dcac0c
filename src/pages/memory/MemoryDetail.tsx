/** Memory. */
export default function MemoryDetail() {
  return (
    <div className="page">
      <h1 className="title">Memory</h1>
    </div>
  );
}
