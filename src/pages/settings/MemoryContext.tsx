/** Retrieval. */
import { PageToCome } from "../PageToCome.tsx";

export default function MemoryContext() {
  return <PageToCome title="Retrieval" />;
}
