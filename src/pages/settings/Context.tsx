/** Context and synchronization. */
export default function Context() {
  return (
    <div className="page">
      <h1 className="title">Context and synchronization</h1>
    </div>
  );
}
