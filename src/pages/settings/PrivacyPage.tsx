/** Privacy. */
export default function PrivacyPage() {
  return (
    <div className="page">
      <h1 className="title">Privacy</h1>
    </div>
  );
}
