/** Memory profiles. */
export default function MemoryProfiles() {
  return (
    <div className="page">
      <h1 className="title">Memory profiles</h1>
    </div>
  );
}
