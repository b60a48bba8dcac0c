/** Terms of Service. */
export default function TermsOfService() {
  return (
    <main className="page">
      <h1 className="title">Terms of Service</h1>
    </main>
  );
}
