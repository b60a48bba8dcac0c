/** Cost versus quality. */
import { PageToCome } from "../PageToCome.tsx";

export default function CostVsQuality() {
  return <PageToCome title="Cost versus quality" />;
}
