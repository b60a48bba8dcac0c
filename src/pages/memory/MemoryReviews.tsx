/** Reviews. */
import { PageToCome } from "../PageToCome.tsx";

export default function MemoryReviews() {
  return <PageToCome title="Reviews" />;
}
