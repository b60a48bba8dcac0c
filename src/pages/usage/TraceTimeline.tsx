/** Trace timeline. */
import { PageToCome } from "../PageToCome.tsx";

export default function TraceTimeline() {
  return <PageToCome title="Trace timeline" />;
}
