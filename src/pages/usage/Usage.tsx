/** Usage. */
import { PageToCome } from "../PageToCome.tsx";

/**
 * Takes no props and loads nothing; PageToCome draws everything here.
 */
export default function Usage() {
  return <PageToCome title="Usage" />;
}
