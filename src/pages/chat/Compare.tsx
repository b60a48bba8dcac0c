/** Compare. */
import { PageToCome } from "../PageToCome.tsx";

export default function Compare() {
  return <PageToCome title="Compare" />;
}
