/** Help. */
import { PageToCome } from "../PageToCome.tsx";

export default function Help() {
  return <PageToCome title="Help" />;
}
