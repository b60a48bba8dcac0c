/** Operations. */
import { PageToCome } from "../PageToCome.tsx";

export default function OperatorDashboard() {
  return <PageToCome title="Operations" />;
}
