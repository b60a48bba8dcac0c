/** Whiteboards. */
import { PageToCome } from "../PageToCome.tsx";

export default function Whiteboards() {
  return <PageToCome title="Whiteboards" />;
}
