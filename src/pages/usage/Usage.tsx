/** Usage. */
export default function Usage() {
  return (
    <div className="page">
      <h1 className="title">Usage</h1>
    </div>
  );
}
