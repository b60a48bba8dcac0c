/** Chat. */
import { PageToCome } from "../PageToCome.tsx";

export default function Chat() {
  return <PageToCome title="Chat" />;
}
