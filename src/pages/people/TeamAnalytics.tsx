/** Team analytics. */
import { PageToCome } from "../PageToCome.tsx";

export default function TeamAnalytics() {
  return <PageToCome title="Team analytics" />;
}
