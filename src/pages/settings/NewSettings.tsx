/** Settings. */
import { PageToCome } from "../PageToCome.tsx";

export default function NewSettings() {
  return <PageToCome title="Settings" />;
}
