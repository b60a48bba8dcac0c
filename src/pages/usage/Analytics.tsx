/** Usage statistics. */
import { PageToCome } from "../PageToCome.tsx";

export default function Analytics() {
  return <PageToCome title="Usage statistics" />;
}
