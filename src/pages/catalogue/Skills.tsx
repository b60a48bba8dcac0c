/** Skills. */
import { PageToCome } from "../PageToCome.tsx";

export default function Skills() {
  return <PageToCome title="Skills" />;
}
