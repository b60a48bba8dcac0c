/** Conversation. */
import { PageToCome } from "../PageToCome.tsx";

export default function ConversationView() {
  return <PageToCome title="Conversation" />;
}
