/** Personas. */
import { PageToCome } from "../PageToCome.tsx";

export default function PersonasSettings() {
  return <PageToCome title="Personas" />;
}
