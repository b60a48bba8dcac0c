/** Rooms. */
import { PageToCome } from "../PageToCome.tsx";

export default function Rooms() {
  return <PageToCome title="Rooms" />;
}
