/** Storage. */
import { PageToCome } from "../PageToCome.tsx";

export default function StorageAdmin() {
  return <PageToCome title="Storage" />;
}
