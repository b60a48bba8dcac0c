/** Metrics. */
import { PageToCome } from "../PageToCome.tsx";

export default function Metrics() {
  return <PageToCome title="Metrics" />;
}
