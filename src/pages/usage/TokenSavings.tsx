/** Savings. */
import { PageToCome } from "../PageToCome.tsx";

export default function TokenSavings() {
  return <PageToCome title="Savings" />;
}
