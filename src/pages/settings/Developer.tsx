/** Application keys. */
import { PageToCome } from "../PageToCome.tsx";

export default function Developer() {
  return <PageToCome title="Application keys" />;
}
