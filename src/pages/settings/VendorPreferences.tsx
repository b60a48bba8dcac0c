/** Provider preferences. */
export default function VendorPreferences() {
  return (
    <div className="page">
      <h1 className="title">Provider preferences</h1>
    </div>
  );
}
