/** Feed. */
export default function Feed() {
  return (
    <div className="page">
      <h1 className="title">Feed</h1>
    </div>
  );
}
