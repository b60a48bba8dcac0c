/** Work. */
import { PageToCome } from "../PageToCome.tsx";

export default function WorkBoard() {
  return <PageToCome title="Work" />;
}
