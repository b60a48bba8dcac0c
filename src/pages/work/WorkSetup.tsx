/** Work setup. */
export default function WorkSetup() {
  return (
    <div className="page">
      <h1 className="title">Work setup</h1>
    </div>
  );
}
