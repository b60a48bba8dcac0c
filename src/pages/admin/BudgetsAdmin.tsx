/** Team budgets. */
export default function BudgetsAdmin() {
  return (
    <div className="page">
      <h1 className="title">Team budgets</h1>
    </div>
  );
}
