/** Dashboard. */
import { PageToCome } from "../PageToCome.tsx";

export default function Dashboard() {
  return <PageToCome title="Dashboard" />;
}
