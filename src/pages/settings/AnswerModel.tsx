/** Answer model. */
import { PageToCome } from "../PageToCome.tsx";

export default function AnswerModel() {
  return <PageToCome title="Answer model" />;
}
