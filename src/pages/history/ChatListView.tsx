/** History. */
export default function ChatListView() {
  return (
    <div className="page">
      <h1 className="title">History</h1>
    </div>
  );
}
