/** Import history. */
import { PageToCome } from "../PageToCome.tsx";

export default function Import() {
  return <PageToCome title="Import history" />;
}
