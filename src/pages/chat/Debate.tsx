/** Debate. */
import { PageToCome } from "../PageToCome.tsx";

export default function Debate() {
  return <PageToCome title="Debate" />;
}
