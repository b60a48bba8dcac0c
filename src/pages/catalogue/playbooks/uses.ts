/** Which playbooks lose a step when something is deleted from the library. */
import type { Playbook } from "#common/api/rules.ts";

interface Named {
  readonly id: string;
  readonly kind: string;
  readonly slug?: string;
}

/** A sentence for the question before a deletion; empty where no playbook uses it. */
export function describeUses({ id, kind, slug }: Named, playbooks: readonly Playbook[] = []): string {
  const names = playbooks
    .filter(({ steps }) => steps.some((step) => step.kind === kind && [id, slug].includes(step.ref_id)))
    .map(({ name }) => `"${name}"`);
  if (names.length === 0) return "";
  return names.length === 1
    ? `The playbook ${names[0]} uses it, and would go on without it.`
    : `The playbooks ${names.join(", ")} use it, and would go on without it.`;
}
