/** Trace timeline. */
export default function TraceTimeline() {
  return (
    <div className="page">
      <h1 className="title">Trace timeline</h1>
    </div>
  );
}
