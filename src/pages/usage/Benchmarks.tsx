/** Benchmarks. */
export default function Benchmarks() {
  return (
    <div className="page">
      <h1 className="title">Benchmarks</h1>
    </div>
  );
}
