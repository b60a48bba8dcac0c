/** Refund policy. */
export default function RefundPolicy() {
  return (
    <main className="page">
      <h1 className="title">Refund policy</h1>
    </main>
  );
}
