/** Room. */
export default function RoomDetail() {
  return (
    <div className="page">
      <h1 className="title">Room</h1>
    </div>
  );
}
