/** Library. */
import { PageToCome } from "../PageToCome.tsx";

export default function NewLibrary() {
  return <PageToCome title="Library" />;
}
