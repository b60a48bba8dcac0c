/** The public catalogue and one of its items. */
import { PageToCome } from "../PageToCome.tsx";

export default function Explore() {
  return (
    <main>
      <PageToCome title="Explore" />
    </main>
  );
}

export const ExploreDetailPage = Explore;
