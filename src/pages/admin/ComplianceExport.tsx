/** Compliance export. */
export default function ComplianceExport() {
  return (
    <div className="page">
      <h1 className="title">Compliance export</h1>
    </div>
  );
}
