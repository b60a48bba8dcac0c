/** Operations. */
export default function OperatorDashboard() {
  return (
    <div className="page">
      <h1 className="title">Operations</h1>
    </div>
  );
}
