/** Request. */
import { PageToCome } from "../PageToCome.tsx";

export default function IntakeRequest() {
  return (
    <main>
      <PageToCome title="Request" />
    </main>
  );
}
