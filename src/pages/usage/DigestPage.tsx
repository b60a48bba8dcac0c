/** Morning brief. */
export default function DigestPage() {
  return (
    <div className="page">
      <h1 className="title">Morning brief</h1>
    </div>
  );
}
