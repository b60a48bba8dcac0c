/** Cost of this answer. */
import { PageToCome } from "../PageToCome.tsx";

export default function SessionDetail() {
  return <PageToCome title="Cost of this answer" />;
}
