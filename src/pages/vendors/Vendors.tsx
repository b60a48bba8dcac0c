/** Model providers. */
import { PageToCome } from "../PageToCome.tsx";

export default function Vendors() {
  return <PageToCome title="Model providers" />;
}
