/** What memory has learned from a conversation, also from an imported one. Takes no place when there is nothing. */
import { useLoad } from "#ui/index.ts";
import { LearnedFacts } from "../../../components/LearnedFacts.tsx";
import { listLearnedFacts } from "../../../lib/memory/learned.ts";

export function LearnedHere({ id }: { id: string }) {
  const { data: facts } = useLoad(() => listLearnedFacts(id), { key: id });
  if (!facts?.length) return null;
  return (
    <section className="flow">
      <h2 className="named">Remembered from this conversation</h2>
      <LearnedFacts facts={facts} />
    </section>
  );
}
