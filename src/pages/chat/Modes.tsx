/** Chat modes. */
import { PageToCome } from "../PageToCome.tsx";

export default function Modes() {
  return <PageToCome title="Chat modes" />;
}
