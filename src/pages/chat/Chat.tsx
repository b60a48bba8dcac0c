/** Chat. */
export default function Chat() {
  return (
    <div className="page">
      <h1 className="title">Chat</h1>
    </div>
  );
}
