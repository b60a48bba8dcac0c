/** Playbooks. */
import { PageToCome } from "../PageToCome.tsx";

export default function Playbooks() {
  return <PageToCome title="Playbooks" />;
}
