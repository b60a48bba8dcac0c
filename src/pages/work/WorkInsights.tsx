/** Plan. */
import { PageToCome } from "../PageToCome.tsx";

export default function WorkInsights() {
  return <PageToCome title="Plan" />;
}
