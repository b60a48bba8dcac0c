/** Usage statistics. */
export default function Analytics() {
  return (
    <div className="page">
      <h1 className="title">Usage statistics</h1>
    </div>
  );
}
