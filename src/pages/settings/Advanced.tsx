/** Advanced. */
import { PageToCome } from "../PageToCome.tsx";

export default function Advanced() {
  return <PageToCome title="Advanced" />;
}
