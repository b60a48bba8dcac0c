/** Edit playbook. */
import { PageToCome } from "../PageToCome.tsx";

export default function PlaybookEditor() {
  return <PageToCome title="Edit playbook" />;
}
