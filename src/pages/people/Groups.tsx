/** Groups. */
import { PageToCome } from "../PageToCome.tsx";

export default function Groups() {
  return <PageToCome title="Groups" />;
}
