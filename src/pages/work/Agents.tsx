/** Agents. */
import { PageToCome } from "../PageToCome.tsx";

export default function Agents() {
  return <PageToCome title="Agents" />;
}
