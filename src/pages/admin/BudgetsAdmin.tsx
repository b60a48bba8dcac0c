/** Team budgets. */
import { PageToCome } from "../PageToCome.tsx";

export default function BudgetsAdmin() {
  return <PageToCome title="Team budgets" />;
}
