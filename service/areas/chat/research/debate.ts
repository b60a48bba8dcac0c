/** A debate in rounds: all answer, then each reads the others and revises, until they agree or must stop. */
import { asRecord, capList, oneOf, trimText } from "#common/normalise.ts";
import type { Candidate, PanelAnswer, Questions } from "#node/models/askModels.ts";
import { numberAnswers, wrapInTag } from "#node/models/chatModes.ts";
import { extractJson } from "#node/models/jsonReply.ts";
import type { VendorAnswer } from "#node/vendors/call.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";

export interface Debater extends Candidate {
  /** The part that this model is asked to take. */
  readonly stance?: string | undefined;
}

export interface DebateRules {
  /** The round of first answers counts as one. */
  readonly maxRounds: number;
  /** Asked before each further round, with the number of rounds so far. */
  readonly canAfford?: (rounds: number) => boolean;
}

export interface Debate {
  readonly rounds: readonly (readonly PanelAnswer[])[];
  /** Each debater's last answer; who never answered is left out. */
  readonly finalAnswers: readonly [VendorAnswer, ...VendorAnswer[]];
  /** The debaters of `finalAnswers`, in the same order. */
  readonly speakers: readonly Debater[];
  readonly stoppedAt: "consensus" | "cap" | "budget" | "time" | "error";
}

const REVISE = `Criticise the other answers, then give your own revised answer in full. End with one line: "POSITION: AGREE" if all answers now come to the same conclusion, else "POSITION: DISAGREE".`;
const POSITION = /\*{0,2}POSITION:\s*(AGREE|DISAGREE)\W{0,8}$/i;
/** A further round starts only while this much is left for it and the verdict, and twice what the slowest has taken. */
const MIN_TIME_LEFT_MS = 60_000;

const withoutPosition = ({ answer, ...entry }: PanelAnswer): PanelAnswer =>
  answer ? { ...entry, answer: { ...answer, text: answer.text.replace(POSITION, "").trimEnd() } } : entry;

export async function holdDebate(
  questions: Questions,
  debaters: readonly Debater[],
  prompt: string,
  { maxRounds, canAfford = () => true }: DebateRules,
): Promise<Debate> {
  const withStance = ({ stance }: Debater, text: string) => (stance ? `${stance}\n\n${text}` : text);
  const opening = await questions.askAll("Answer", (debater) => withStance(debater, prompt), debaters);
  const rounds = [opening.panel];
  const latest = new Map<Debater, VendorAnswer>();
  const take = (panel: readonly PanelAnswer[]) => {
    for (const { asked, answer } of panel) if (answer) latest.set(asked, answer);
  };
  take(opening.panel);

  function revisionFor(debater: Debater): string {
    const others = [...latest].flatMap(([other, answer]) => (other === debater ? [] : [answer]));
    const own = wrapInTag("your-answer", latest.get(debater)?.text ?? "");
    return withStance(
      debater,
      `${wrapInTag("question", prompt)}\n\n${own}\n\n${numberAnswers(others)}\n\n${REVISE}`,
    );
  }

  const slowestMs = () => Math.max(...[...latest.values()].map(({ latencyMs }) => latencyMs));

  async function argue(): Promise<Debate["stoppedAt"]> {
    if (latest.size < 2) return "error";
    while (rounds.length < maxRounds) {
      if (!canAfford(rounds.length)) return "budget";
      if (questions.timeLeft() < Math.max(MIN_TIME_LEFT_MS, 2 * slowestMs())) return "time";
      const round = await questions.attempt(() =>
        questions.askAll("Revise", revisionFor, [...latest.keys()]),
      );
      if (!round) return "error";
      const panel = round.panel.map(withoutPosition);
      rounds.push(panel);
      take(panel);
      if (
        round.panel.every(({ answer }) => POSITION.exec(answer?.text ?? "")?.[1]?.toUpperCase() === "AGREE")
      )
        return "consensus";
    }
    return "cap";
  }

  const stoppedAt = await argue();
  const [first = opening.answers[0], ...others] = latest.values();
  return { rounds, finalAnswers: [first, ...others], speakers: [...latest.keys()], stoppedAt };
}

const JUDGE = `Judge this debate. Reply with one JSON object and nothing else:
{"verdict": "the best-founded answer to the question", "confidence": "high" | "medium" | "low", "dissent": [{"answer": number of an answer that disagrees with the verdict, "position": "its position in a few words", "reason": "its reason"}]}`;

/** Undefined when no model gave one. A judge that answers in plain words leaves the dissent unknown. */
export async function judgeDebate(questions: Questions, prompt: string, { finalAnswers, speakers }: Debate) {
  const task = `${wrapInTag("question", prompt)}\n\n${numberAnswers(finalAnswers)}\n\n${JUDGE}`;
  const reply = await questions.attempt(() => questions.askFirst("Judge", speakers, task, { alone: true }));
  if (!reply) return undefined;
  const { verdict, confidence, dissent } = extractJson(reply.text);
  const isRead = typeof verdict === "string";
  return {
    judge: reply.modelId,
    verdict: isRead ? verdict : withCutNote(reply),
    confidence: oneOf(confidence, ["high", "medium"], "low" as const),
    dissent: isRead
      ? capList(dissent, 10, (entry) => {
          const { answer, position, reason } = asRecord(entry);
          const model = finalAnswers[Number(answer) - 1]?.modelId;
          return model
            ? { model, position: trimText(position, 300), reason: trimText(reason, 2_000) }
            : undefined;
        })
      : undefined,
  };
}
