import { vendorLabel } from "#common/vendors.ts";

/** Whoever goes pays on for a key of their own, and can read at its vendor what the team asks. */
export function KeysThatStay({
  keys = [],
  isOwn = false,
}: {
  keys: readonly string[] | undefined;
  isOwn?: boolean;
}) {
  if (keys.length === 0) return null;
  const named = `${keys.length === 1 ? "The" : "Each"} key for ${keys.map(vendorLabel).join(", ")}`;
  return isOwn ? (
    <strong>
      {named} that you have entered stays with the team, and its vendor goes on billing you. If it is yours,
      have it removed first, under Keys on the Team page.
    </strong>
  ) : (
    <strong>
      {named} that they have entered stays with the team. If it is theirs, they go on paying for it, and can
      read at the vendor what the team asks: replace it under Keys on the Team page.
    </strong>
  );
}
