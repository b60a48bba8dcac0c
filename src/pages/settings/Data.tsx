/** Your data. */
export default function Data() {
  return (
    <div className="page">
      <h1 className="title">Your data</h1>
    </div>
  );
}
