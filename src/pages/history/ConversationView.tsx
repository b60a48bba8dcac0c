/** Conversation. */
export default function ConversationView() {
  return (
    <div className="page">
      <h1 className="title">Conversation</h1>
    </div>
  );
}
