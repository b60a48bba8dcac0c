/** Tool audit. */
export default function ToolAudit() {
  return (
    <div className="page">
      <h1 className="title">Tool audit</h1>
    </div>
  );
}
