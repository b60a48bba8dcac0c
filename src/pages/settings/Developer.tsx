/** Application keys. */
export default function Developer() {
  return (
    <div className="page">
      <h1 className="title">Application keys</h1>
    </div>
  );
}
