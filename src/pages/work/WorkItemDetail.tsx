/** Task. */
export default function WorkItemDetail() {
  return (
    <div className="page">
      <h1 className="title">Task</h1>
    </div>
  );
}
