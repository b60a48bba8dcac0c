/** Prompts. */
import { PageToCome } from "../PageToCome.tsx";

export default function PromptsPage() {
  return <PageToCome title="Prompts" />;
}
