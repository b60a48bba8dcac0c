/** Morning brief. */
import { PageToCome } from "../PageToCome.tsx";

export default function DigestPage() {
  return <PageToCome title="Morning brief" />;
}
