/** Policy compliance. */
import { PageToCome } from "../PageToCome.tsx";

export default function PolicyCompliance() {
  return <PageToCome title="Policy compliance" />;
}
