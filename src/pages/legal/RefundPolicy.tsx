/** Refund policy. */
import { PageToCome } from "../PageToCome.tsx";

export default function RefundPolicy() {
  return (
    <main>
      <PageToCome title="Refund policy" />
    </main>
  );
}
