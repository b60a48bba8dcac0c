/** Team analytics. */
export default function TeamAnalytics() {
  return (
    <div className="page">
      <h1 className="title">Team analytics</h1>
    </div>
  );
}
