/** Review. */
import { PageToCome } from "../PageToCome.tsx";

export default function Review() {
  return <PageToCome title="Review" />;
}
