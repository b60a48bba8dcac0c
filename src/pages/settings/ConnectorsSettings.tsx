/** Connected applications. */
import { PageToCome } from "../PageToCome.tsx";

export default function ConnectorsSettings() {
  return <PageToCome title="Connected applications" />;
}
