/** Memory library. */
import { PageToCome } from "../PageToCome.tsx";

export default function MemoryLibrary() {
  return <PageToCome title="Memory library" />;
}
