/** Context and synchronization. */
import { PageToCome } from "../PageToCome.tsx";

export default function Context() {
  return <PageToCome title="Context and synchronization" />;
}
