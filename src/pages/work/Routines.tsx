/** Routines. */
import { PageToCome } from "../PageToCome.tsx";

export default function Routines() {
  return <PageToCome title="Routines" />;
}
