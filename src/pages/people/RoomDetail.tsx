/** Room. */
import { PageToCome } from "../PageToCome.tsx";

export default function RoomDetail() {
  return <PageToCome title="Room" />;
}
