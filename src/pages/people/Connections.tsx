/** People. */
import { PageToCome } from "../PageToCome.tsx";

export default function Connections() {
  return <PageToCome title="People" />;
}
