/** Work. */
export default function WorkBoard() {
  return (
    <div className="page">
      <h1 className="title">Work</h1>
    </div>
  );
}
