/** Data loss prevention. */
import { PageToCome } from "../PageToCome.tsx";

export default function DlpAdmin() {
  return <PageToCome title="Data loss prevention" />;
}
