/** Privacy policy. */
export default function PrivacyPolicy() {
  return (
    <main className="page">
      <h1 className="title">Privacy policy</h1>
    </main>
  );
}
