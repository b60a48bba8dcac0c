/** History. */
import { PageToCome } from "../PageToCome.tsx";

export default function ChatListView() {
  return <PageToCome title="History" />;
}
