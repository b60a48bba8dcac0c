/** Work setup. */
import { PageToCome } from "../PageToCome.tsx";

export default function WorkSetup() {
  return <PageToCome title="Work setup" />;
}
