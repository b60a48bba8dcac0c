/** Skills. */
export default function Skills() {
  return (
    <div className="page">
      <h1 className="title">Skills</h1>
    </div>
  );
}
