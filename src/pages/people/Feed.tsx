/** Feed. */
import { PageToCome } from "../PageToCome.tsx";

export default function Feed() {
  return <PageToCome title="Feed" />;
}
