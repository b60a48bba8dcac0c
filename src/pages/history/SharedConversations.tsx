/** Shared. */
export default function SharedConversations() {
  return (
    <div className="page">
      <h1 className="title">Shared</h1>
    </div>
  );
}
