/** Marketplace. */
export default function Marketplace() {
  return (
    <div className="page">
      <h1 className="title">Marketplace</h1>
    </div>
  );
}
