/** Memory. */
import { PageToCome } from "../PageToCome.tsx";

export default function Memory() {
  return <PageToCome title="Memory" />;
}
