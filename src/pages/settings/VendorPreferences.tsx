/** Provider preferences. */
import { PageToCome } from "../PageToCome.tsx";

export default function VendorPreferences() {
  return <PageToCome title="Provider preferences" />;
}
