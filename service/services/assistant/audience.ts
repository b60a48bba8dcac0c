/**
 * Decides who may get a turn's text. What a model on this computer has answered stays here until its user picks another
 * model, whatever keys there are. The assistant asks this for every request before it does anything else, and `keys.ts`
 * then gives the turn no vendor's key, so no caller can forget it.
 */
import type { ServiceContext } from "../../context.ts";
import { createLocalConversations, LOCAL_VENDOR } from "../conversations/localConversations.ts";
import { createLocalChoice } from "./localChoice.ts";
import { parsePin } from "./models.ts";
import type { Audience, TurnRequest } from "./types.ts";

type Asked = Pick<
  TurnRequest,
  | "accountId"
  | "conversationId"
  | "isAnsweredHere"
  | "pin"
  | "isDefaultPin"
  | "isStandingPin"
  | "mode"
  | "program"
  | "routing"
  | "wantsVectors"
>;

/** Whether the user has picked the model for this very conversation. */
export const isPicked = ({
  pin,
  isDefaultPin,
  isStandingPin,
}: Pick<Asked, "pin" | "isDefaultPin" | "isStandingPin">) =>
  pin !== undefined && !isDefaultPin && !isStandingPin;

export function createAudience({ use }: ServiceContext) {
  const [localConversations, findLocalPin] = [use(createLocalConversations), use(createLocalChoice)];

  /** The pages send the answer model of the settings along, and programs know nothing of it. */
  function findProgramsPin({ accountId, program, routing, wantsVectors }: Asked): string | undefined {
    const leavesChoice = program !== undefined && !routing?.preferred?.length && !wantsVectors;
    return leavesChoice ? findLocalPin(accountId) : undefined;
  }

  return function chooseAudience(request: Asked): Audience & Pick<TurnRequest, "pin" | "isDefaultPin"> {
    const { accountId, conversationId, mode = "single", isDefaultPin } = request;
    const pin = request.pin ?? findProgramsPin(request);
    const isChosen = isPicked({ ...request, pin });
    const pinned = pin === undefined ? undefined : parsePin(pin)?.vendor;
    if (isChosen && pinned !== LOCAL_VENDOR) return { staysHere: false, pin, isDefaultPin };

    const known = conversationId && localConversations.findModel(accountId, conversationId);
    const answeredBy = known || (request.isAnsweredHere ? LOCAL_VENDOR : undefined);
    const isAlone = mode === "single" || mode === "auto";
    const mayBeAsked = isAlone ? !isChosen : Boolean(answeredBy);
    // Several answers come from its like too: the page names this model, and no vendor.
    if (pinned === LOCAL_VENDOR)
      return { staysHere: true, pin, isDefaultPin, ...(mayBeAsked && { mayBeAsked }) };
    if (answeredBy) return { staysHere: true, mayBeAsked: true, pin: answeredBy, isDefaultPin: true };
    return { staysHere: false, pin, isDefaultPin };
  };
}
