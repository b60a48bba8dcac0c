/** Dashboard. */
export default function Dashboard() {
  return (
    <div className="page">
      <h1 className="title">Dashboard</h1>
    </div>
  );
}
