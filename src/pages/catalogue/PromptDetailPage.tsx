/** Prompt. */
import { PageToCome } from "../PageToCome.tsx";

export default function PromptDetailPage() {
  return <PageToCome title="Prompt" />;
}
