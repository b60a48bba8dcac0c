/** Keeps the place of a page that this version does not have. */
export function PageToCome({ title }: { title: string }) {
  return (
    <div className="page page-head">
      <h1 className="title">{title}</h1>
      <p className="lead">This page is not part of this version yet.</p>
    </div>
  );
}
