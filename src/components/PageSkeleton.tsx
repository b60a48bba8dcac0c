/** Stands in for a page while its code loads. */
export function PageSkeleton() {
  // Assistive technology gets only the loading text, since each bar is `aria-hidden`; `aria-busy`
  // marks the region as unfinished.
  return (
    <div className="page page-skeleton" role="status" aria-busy="true">
      <span className="unseen">Loading page…</span>
      <span className="skeleton page-skeleton__heading" aria-hidden="true" />
      <span className="skeleton" aria-hidden="true" />
      <span className="skeleton page-skeleton__second" aria-hidden="true" />
      <span className="skeleton page-skeleton__third" aria-hidden="true" />
    </div>
  );
}
