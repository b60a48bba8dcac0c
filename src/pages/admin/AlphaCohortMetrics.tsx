/** Alpha cohort. */
import { PageToCome } from "../PageToCome.tsx";

export default function AlphaCohortMetrics() {
  return <PageToCome title="Alpha cohort" />;
}
