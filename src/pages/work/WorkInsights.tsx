/** Plan. */
export default function WorkInsights() {
  return (
    <div className="page">
      <h1 className="title">Plan</h1>
    </div>
  );
}
