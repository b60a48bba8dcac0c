/** What memory has learned from a conversation, also from an imported one. Takes no place when there is nothing. */
import { useLoad } from "#ui/index.ts";
import { ToldFacts } from "../../../components/ToldFacts.tsx";
import { listToldFacts } from "../../../lib/memory/learned.ts";

export function LearnedHere({ id }: { id: string }) {
  const { data } = useLoad(() => listToldFacts(id), { key: id });
  return data ? (
    <ToldFacts
      heading={(text) => <h2 className="named">{text}</h2>}
      title="Remembered from this conversation"
      {...data}
    />
  ) : null;
}
