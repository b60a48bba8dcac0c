/** Chat modes. */
export default function Modes() {
  return (
    <div className="page">
      <h1 className="title">Chat modes</h1>
    </div>
  );
}
