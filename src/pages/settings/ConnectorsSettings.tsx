/** Connected applications. */
export default function ConnectorsSettings() {
  return (
    <div className="page">
      <h1 className="title">Connected applications</h1>
    </div>
  );
}
