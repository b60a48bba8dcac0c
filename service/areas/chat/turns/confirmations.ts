/** The user's word that one turn may go over the limit for a message. It holds once, and for that request alone. */
import type { TurnBody } from "#common/api/chat.ts";
import type { ConfirmationRequired } from "#common/chat/wire.ts";
import type { ServiceContext } from "../../../context.ts";
import { createOneTimeTokens, hashToken, newToken } from "../../../services/auth/tokens.ts";

const VALID_MINUTES = 10;

/** Salted with the token, which is not stored: the database cannot be asked whether a given prompt was sent. */
const fingerprintOf = (
  token: string,
  accountId: string,
  { confirm_token, endpoints, ...request }: TurnBody,
) => hashToken(JSON.stringify([token, accountId, request]));

export function createConfirmations({ use }: ServiceContext) {
  const tokens = use(createOneTimeTokens);
  return {
    issue(
      accountId: string,
      body: TurnBody,
      { expectedUsd, reason }: { expectedUsd: number; reason?: string },
    ): ConfirmationRequired {
      const token = newToken();
      const data = { request: fingerprintOf(token, accountId, body) };
      return {
        type: "confirmation_required",
        estimated_cost_cents: Math.ceil(expectedUsd * 10_000) / 100,
        ...(reason && { reason }),
        confirm_token: tokens.issue("expense", data, { minutes: VALID_MINUTES, accountId, token }),
        cached_match_available: false,
      };
    },

    /** Whether the body carries a valid token, which is then used up. */
    redeem(accountId: string, body: TurnBody): boolean {
      const { confirm_token: token } = body;
      const issued = tokens.read<{ request: string }>("expense", token);
      if (!token || typeof issued !== "object" || issued.request !== fingerprintOf(token, accountId, body))
        return false;
      tokens.spend(token);
      return true;
    },
  };
}
