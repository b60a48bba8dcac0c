/** Memory. */
export default function Memory() {
  return (
    <div className="page">
      <h1 className="title">Memory</h1>
    </div>
  );
}
