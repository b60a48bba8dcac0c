/** Team. */
import { PageToCome } from "../PageToCome.tsx";

export default function Team() {
  return <PageToCome title="Team" />;
}
