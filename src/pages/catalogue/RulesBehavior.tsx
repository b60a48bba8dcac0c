/** Rules and behaviour. */
import { PageToCome } from "../PageToCome.tsx";

export default function RulesBehavior() {
  return <PageToCome title="Rules" />;
}
