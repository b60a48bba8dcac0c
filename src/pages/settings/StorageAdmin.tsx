/** Storage. */
export default function StorageAdmin() {
  return (
    <div className="page">
      <h1 className="title">Storage</h1>
    </div>
  );
}
