/** Preparation model. */
export default function PrepModel() {
  return (
    <div className="page">
      <h1 className="title">Preparation model</h1>
    </div>
  );
}
