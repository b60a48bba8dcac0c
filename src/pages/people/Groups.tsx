/** Groups. */
export default function Groups() {
  return (
    <div className="page">
      <h1 className="title">Groups</h1>
    </div>
  );
}
