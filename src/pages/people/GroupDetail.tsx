/** Group. */
import { PageToCome } from "../PageToCome.tsx";

export default function GroupDetail() {
  return <PageToCome title="Group" />;
}
