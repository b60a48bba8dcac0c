/** Compliance export. */
import { PageToCome } from "../PageToCome.tsx";

export default function ComplianceExport() {
  return <PageToCome title="Compliance export" />;
}
