/** Tool audit. */
import { PageToCome } from "../PageToCome.tsx";

export default function ToolAudit() {
  return <PageToCome title="Tool audit" />;
}
