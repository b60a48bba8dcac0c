/** Shared. */
import { PageToCome } from "../PageToCome.tsx";

export default function SharedConversations() {
  return <PageToCome title="Shared" />;
}
