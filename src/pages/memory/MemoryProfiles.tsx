/** Memory profiles. */
import { PageToCome } from "../PageToCome.tsx";

export default function MemoryProfiles() {
  return <PageToCome title="Memory profiles" />;
}
