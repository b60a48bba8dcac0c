/** Savings. */
export default function TokenSavings() {
  return (
    <div className="page">
      <h1 className="title">Savings</h1>
    </div>
  );
}
