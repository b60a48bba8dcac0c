/** One ring for a whole window, while there is nothing to keep on screen. */

export function CenteredSpinner({ label }: { label: string }) {
  return (
    <div className="centered-spinner" role="status" aria-busy="true">
      <span className="ring centered-spinner__ring" aria-hidden="true" />
      <p>{label}</p>
    </div>
  );
}
