/** Moderation. */
export default function AdminModeration() {
  return (
    <div className="page">
      <h1 className="title">Moderation</h1>
    </div>
  );
}
