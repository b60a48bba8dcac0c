/** Compare. */
export default function Compare() {
  return (
    <div className="page">
      <h1 className="title">Compare</h1>
    </div>
  );
}
