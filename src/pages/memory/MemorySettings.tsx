/** Memory settings. */
export default function MemorySettings() {
  return (
    <div className="page">
      <h1 className="title">Memory settings</h1>
    </div>
  );
}
