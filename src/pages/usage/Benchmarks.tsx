/** Benchmarks. */
import { PageToCome } from "../PageToCome.tsx";

export default function Benchmarks() {
  return <PageToCome title="Benchmarks" />;
}
