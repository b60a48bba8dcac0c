/** Help. */
export default function Help() {
  return (
    <div className="page">
      <h1 className="title">Help</h1>
    </div>
  );
}
