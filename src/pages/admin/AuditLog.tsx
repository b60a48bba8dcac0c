/** Audit log. */
import { PageToCome } from "../PageToCome.tsx";

export default function AuditLog() {
  return <PageToCome title="Audit log" />;
}
