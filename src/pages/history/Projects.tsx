/** Projects. */
export default function Projects() {
  return (
    <div className="page">
      <h1 className="title">Projects</h1>
    </div>
  );
}
