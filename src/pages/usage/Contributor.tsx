/** Contributor. */
import { PageToCome } from "../PageToCome.tsx";

export default function Contributor() {
  return <PageToCome title="Contributor" />;
}
