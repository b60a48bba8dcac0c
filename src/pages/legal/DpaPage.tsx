/** Data processing agreement. */
import { PageToCome } from "../PageToCome.tsx";

export default function DpaPage() {
  return (
    <main>
      <PageToCome title="Data processing agreement" />
    </main>
  );
}
