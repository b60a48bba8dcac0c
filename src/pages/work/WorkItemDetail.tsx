/** Task. */
import { PageToCome } from "../PageToCome.tsx";

export default function WorkItemDetail() {
  return <PageToCome title="Task" />;
}
