/** Saved piece. */
export default function ArtifactEditor() {
  return (
    <div className="page">
      <h1 className="title">Saved piece</h1>
    </div>
  );
}
