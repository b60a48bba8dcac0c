/** Spend. */
export default function SpendDashboard() {
  return (
    <div className="page">
      <h1 className="title">Spend</h1>
    </div>
  );
}
