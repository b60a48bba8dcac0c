/** Settings. */
export default function NewSettings() {
  return (
    <div className="page">
      <h1 className="title">Settings</h1>
    </div>
  );
}
