/** Privacy policy. */
import { PageToCome } from "../PageToCome.tsx";

export default function PrivacyPolicy() {
  return (
    <main>
      <PageToCome title="Privacy policy" />
    </main>
  );
}
