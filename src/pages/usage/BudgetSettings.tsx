/** Budgets. */
import { PageToCome } from "../PageToCome.tsx";

export default function BudgetSettings() {
  return <PageToCome title="Budgets" />;
}
