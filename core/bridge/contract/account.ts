/** The account session, kept by the runtime. */
import { boolean, literal, number, object, optional, text } from "../schema.ts";

/** US dollars. One that is missing is no limit. */
const SPENDING_LIMITS = {
  perMessage: optional(number()),
  perDay: optional(number()),
  perMonth: optional(number()),
  /** Whether a message over its limit may be sent after a question. */
  onLimit: literal("ask", "block"),
};

export const account = {
  summary: "The account session, kept by the runtime.",
  methods: {
    getStatus: {
      summary: "The session's state, never its credentials.",
      params: null,
      result: object({
        state: literal("signed-out", "signing-in", "signed-in", "unavailable"),
        persistence: literal("ephemeral", "secure-store", "none"),
        message: text(1),
        user: optional(object({ name: optional(text(0, 160)), email: optional(text(0, 320)) })),
      }),
    },
    startSignIn: {
      summary: "Opens sign-in in the system browser; getStatus tells how it goes.",
      params: null,
      result: object({ started: boolean() }),
    },
    cancelSignIn: {
      summary: "Cancels a sign-in that is under way.",
      params: null,
      result: object({ cancelled: boolean() }),
    },
    limitSpending: {
      summary:
        "The account's limits on its own spending, and what it has spent. With `limits`, sets them first.",
      params: object({
        limits: optional(
          object({
            ...SPENDING_LIMITS,
            /** As the user saw them: what another device has changed since stays. */
            base: optional(object(SPENDING_LIMITS)),
          }),
        ),
      }),
      result: object({ ...SPENDING_LIMITS, spentToday: number(), spentThisMonth: number() }),
    },
    signOut: { summary: "Ends the session.", params: null, result: object({ signedOut: boolean() }) },
  },
};
