/** Publish a prompt. */
import { PageToCome } from "../PageToCome.tsx";

export default function PromptPublishPage() {
  return <PageToCome title="Publish a prompt" />;
}
