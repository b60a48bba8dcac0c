/** Audit log. */
export default function AuditLog() {
  return (
    <div className="page">
      <h1 className="title">Audit log</h1>
    </div>
  );
}
