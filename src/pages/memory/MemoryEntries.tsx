/** Imports. */
import { PageToCome } from "../PageToCome.tsx";

export default function MemoryEntries() {
  return <PageToCome title="Imports" />;
}
