/** Reports. */
import { PageToCome } from "../PageToCome.tsx";

export default function Reports() {
  return <PageToCome title="Reports" />;
}
