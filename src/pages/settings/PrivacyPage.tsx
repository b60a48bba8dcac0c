/** Privacy. */
import { PageToCome } from "../PageToCome.tsx";

export default function PrivacyPage() {
  return <PageToCome title="Privacy" />;
}
