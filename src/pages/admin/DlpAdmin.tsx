/** Data loss prevention. */
export default function DlpAdmin() {
  return (
    <div className="page">
      <h1 className="title">Data loss prevention</h1>
    </div>
  );
}
