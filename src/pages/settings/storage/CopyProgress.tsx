/** How the copying into a bucket goes: its last failure, and what waits. */
import type { BucketCopies } from "#common/api/settings/storage.ts";

export function CopyProgress({ copies }: { copies: BucketCopies | null }) {
  if (!copies) return null;
  const { error, waiting } = copies;
  return (
    <>
      {error && <p role="alert">{error}</p>}
      {waiting > 0 && (
        <p>
          {waiting === 1
            ? "1 conversation waits to be copied."
            : `${waiting} conversations wait to be copied.`}
        </p>
      )}
    </>
  );
}
