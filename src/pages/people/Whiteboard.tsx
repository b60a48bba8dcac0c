/** Whiteboard. */
import { PageToCome } from "../PageToCome.tsx";

export default function Whiteboard() {
  return <PageToCome title="Whiteboard" />;
}
