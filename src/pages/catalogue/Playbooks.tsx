/** Playbooks. */
export default function Playbooks() {
  return (
    <div className="page">
      <h1 className="title">Playbooks</h1>
    </div>
  );
}
