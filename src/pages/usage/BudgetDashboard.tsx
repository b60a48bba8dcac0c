/** Budgets. */
import { PageToCome } from "../PageToCome.tsx";

export default function BudgetDashboard() {
  return <PageToCome title="Budgets" />;
}
