/** Request. */
export default function IntakeRequest() {
  return (
    <main className="page">
      <h1 className="title">Request</h1>
    </main>
  );
}
