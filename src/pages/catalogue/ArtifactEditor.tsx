/** Saved piece. */
import { PageToCome } from "../PageToCome.tsx";

export default function ArtifactEditor() {
  return <PageToCome title="Saved piece" />;
}
