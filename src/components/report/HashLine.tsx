/** A file's hash or a key, whole and selectable with one click, for comparing it with what a tool prints. */
export function HashLine({ label, value }: { label: string; value: string | undefined }) {
  if (!value) return null;
  return (
    <p className="note">
      {label} <code className="report-hash">{value}</code>
    </p>
  );
}
