/** Memory settings. */
import { PageToCome } from "../PageToCome.tsx";

export default function MemorySettings() {
  return <PageToCome title="Memory settings" />;
}
