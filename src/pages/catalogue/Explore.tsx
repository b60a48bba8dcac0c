/** Explore. */
export default function Explore() {
  return (
    <main className="page">
      <h1 className="title">Explore</h1>
    </main>
  );
}

export function ExploreDetailPage() {
  return (
    <main className="page">
      <h1 className="title">Explore</h1>
    </main>
  );
}
