/** Share. */
import { PageToCome } from "../PageToCome.tsx";

export default function ShareTarget() {
  return <PageToCome title="Share" />;
}
