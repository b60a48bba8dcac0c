/** Publish a privacy pack. */
export default function PseudonymizerPackPublishPage() {
  return (
    <div className="page">
      <h1 className="title">Publish a privacy pack</h1>
    </div>
  );
}
