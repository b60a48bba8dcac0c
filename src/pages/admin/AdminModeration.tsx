/** Moderation. */
import { PageToCome } from "../PageToCome.tsx";

export default function AdminModeration() {
  return <PageToCome title="Moderation" />;
}
