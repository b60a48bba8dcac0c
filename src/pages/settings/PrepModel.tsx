/** Preparation model. */
import { PageToCome } from "../PageToCome.tsx";

export default function PrepModel() {
  return <PageToCome title="Preparation model" />;
}
