/** Who the user of this computer is to teams, rooms and whiteboards. */
import { randomUUID } from "node:crypto";
import type { Documents } from "./documents.ts";
import type { Session } from "./session.ts";

export interface Person {
  readonly id: string;
  readonly email: string;
  readonly displayName: string;
}

export type People = ReturnType<typeof createPeople>;

export function createPeople({ documents, session }: { documents: Documents; session: Session }) {
  /** Stays the same whether or not somebody is signed in, so that what was written keeps its author. */
  function ownId(): string {
    const known = documents.get<string | null>("user-id", null);
    if (known) return known;
    const id = randomUUID();
    documents.set("user-id", id);
    return id;
  }
  return {
    ownId,
    async self(): Promise<Person> {
      const { user } = await session.status();
      return { id: ownId(), email: user?.email ?? "", displayName: user?.name ?? "You" };
    },
  };
}
