/** Publish a privacy pack. */
import { PageToCome } from "../PageToCome.tsx";

export default function PseudonymizerPackPublishPage() {
  return <PageToCome title="Publish a privacy pack" />;
}
