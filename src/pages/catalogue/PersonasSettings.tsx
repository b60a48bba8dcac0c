/** Personas. */
export default function PersonasSettings() {
  return (
    <div className="page">
      <h1 className="title">Personas</h1>
    </div>
  );
}
