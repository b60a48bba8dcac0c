/** Marketplace. */
import { PageToCome } from "../PageToCome.tsx";

export default function Marketplace() {
  return <PageToCome title="Marketplace" />;
}
