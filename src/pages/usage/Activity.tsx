/** Activity. */
import { PageToCome } from "../PageToCome.tsx";

export default function Activity() {
  return <PageToCome title="Activity" />;
}
