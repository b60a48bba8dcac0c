/** Stands in for a careful model that reads messages for facts: it knows what each statement is about. */
import type { ReceivedQuestion } from "#node/vendors/testing/testVendors.ts";

export interface Subject {
  readonly topic: string;
  readonly kind?: string;
  readonly sensitive?: boolean;
  /** Finds the statements; what the group `value` holds tells two of them apart. */
  readonly says: RegExp;
}

interface Material {
  readonly known: readonly { number: number; text: string }[];
  readonly messages: readonly { date: string; text: string }[];
}

const readMaterial = ({ system }: ReceivedQuestion): Material =>
  JSON.parse(/<context>\s*([\s\S]*?)\s*<\/context>/.exec(system ?? "")?.[1] ?? "{}");

export const createCarefulReader =
  (subjects: readonly Subject[]) =>
  (question: ReceivedQuestion): string => {
    const { known, messages } = readMaterial(question);
    const facts = messages.flatMap(({ text }) =>
      subjects.flatMap(({ says, topic, kind = "fact", sensitive = false }) => {
        const found = says.exec(text);
        if (!found) return [];
        const readValue = (match: RegExpExecArray | null) => match?.groups?.value?.toLowerCase();
        const memory = known.find((one) => says.test(one.text));
        const isSame = memory && readValue(says.exec(memory.text)) === readValue(found);
        return JSON.stringify({
          ...{ text: found[0], quote: found[0], kind, topic, sensitive, confidence: 0.95 },
          known: memory?.number ?? null,
          relation: memory ? (isSame ? "same" : "contradicts") : "new",
        });
      }),
    );
    return facts.join("\n") || "NONE";
  };
