/** Spend. */
import { PageToCome } from "../PageToCome.tsx";

export default function SpendDashboard() {
  return <PageToCome title="Spend" />;
}
