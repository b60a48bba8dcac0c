/** Budgets. */
export default function BudgetDashboard() {
  return (
    <div className="page">
      <h1 className="title">Budgets</h1>
    </div>
  );
}
