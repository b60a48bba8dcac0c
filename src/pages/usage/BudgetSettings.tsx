/** Budgets. */
export default function BudgetSettings() {
  return (
    <div className="page">
      <h1 className="title">Budgets</h1>
    </div>
  );
}
