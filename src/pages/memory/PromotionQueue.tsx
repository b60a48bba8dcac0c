/** Context scope. */
import { PageToCome } from "../PageToCome.tsx";

export default function PromotionQueue() {
  return <PageToCome title="Context scope" />;
}
