/** Others may have left since the list was read, and a team or a space goes with its last member. */
export function requireOthers(members: readonly unknown[], place: "team" | "space"): void {
  if (members.length > 1) return;
  throw new Error(
    `You are still a member. Everybody else has left meanwhile, and without you the ${place} would be deleted, with all that is in it.`,
  );
}
