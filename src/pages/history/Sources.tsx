/** Sources. */
import { PageToCome } from "../PageToCome.tsx";

export default function Sources() {
  return <PageToCome title="Sources" />;
}
