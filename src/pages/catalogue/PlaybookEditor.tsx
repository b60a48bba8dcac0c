/** Edit playbook. */
export default function PlaybookEditor() {
  return (
    <div className="page">
      <h1 className="title">Edit playbook</h1>
    </div>
  );
}
