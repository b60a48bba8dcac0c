/** The step "policy_post": makes what the models wrote fit for the user. Every text of a model passes `present`. */
import type { TurnAnswer } from "../../../../models/conduct.ts";
import { mapVerificationTexts } from "../../../../models/verify.ts";
import type { ServiceContext } from "../../../context.ts";
import type { StepResult } from "../types.ts";
import type { RoutedTurn } from "./generate.ts";

export interface Presented extends StepResult {
  readonly answer: TurnAnswer;
}

export function createPolicyPost(_context: ServiceContext) {
  /** Placeholders that the page has made itself, such as [PERSON_001], stay as they are. */
  const present = ({ screened }: RoutedTurn, text: string): string => screened.reveal(text);

  return {
    present,

    run(routed: RoutedTurn, answer: TurnAnswer): Presented {
      const show = (text: string) => present(routed, text);
      const content = show(answer.content);
      return {
        answer: {
          ...answer,
          content,
          contributions: answer.contributions.map((given) => ({ ...given, text: show(given.text) })),
          ...(answer.verification && { verification: mapVerificationTexts(answer.verification, show) }),
        },
        trace:
          content === answer.content
            ? { status: "skipped", detail: "nothing to change" }
            : { detail: "hidden details restored" },
      };
    },
  };
}
