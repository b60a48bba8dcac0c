/** Memory. */
import { PageToCome } from "../PageToCome.tsx";

export default function MemoryDetail() {
  return <PageToCome title="Memory" />;
}
