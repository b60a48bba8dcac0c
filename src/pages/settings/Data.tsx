/** Your data. */
import { PageToCome } from "../PageToCome.tsx";

export default function Data() {
  return <PageToCome title="Your data" />;
}
