/** Spend by context. */
import { PageToCome } from "../PageToCome.tsx";

export default function ByContext() {
  return <PageToCome title="Spend by context" />;
}
