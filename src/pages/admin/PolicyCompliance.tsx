/** Policy compliance. */
export default function PolicyCompliance() {
  return (
    <div className="page">
      <h1 className="title">Policy compliance</h1>
    </div>
  );
}
