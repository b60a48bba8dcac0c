/** Reports. */
export default function Reports() {
  return (
    <div className="page">
      <h1 className="title">Reports</h1>
    </div>
  );
}
