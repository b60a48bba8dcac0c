/** Data processing agreement. */
export default function DpaPage() {
  return (
    <main className="page">
      <h1 className="title">Data processing agreement</h1>
    </main>
  );
}
