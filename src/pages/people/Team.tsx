/** Team. */
export default function Team() {
  return (
    <div className="page">
      <h1 className="title">Team</h1>
    </div>
  );
}
