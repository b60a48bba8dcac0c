/** Group. */
export default function GroupDetail() {
  return (
    <div className="page">
      <h1 className="title">Group</h1>
    </div>
  );
}
