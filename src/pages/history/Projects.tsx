/** Projects. */
import { PageToCome } from "../PageToCome.tsx";

export default function Projects() {
  return <PageToCome title="Projects" />;
}
