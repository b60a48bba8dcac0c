/** Share. */
export default function ShareTarget() {
  return (
    <div className="page">
      <h1 className="title">Share</h1>
    </div>
  );
}
