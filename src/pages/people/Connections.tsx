/** People. */
export default function Connections() {
  return (
    <div className="page">
      <h1 className="title">People</h1>
    </div>
  );
}
