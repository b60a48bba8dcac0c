/** The account session, kept by the runtime. */
import { boolean, literal, object, optional, text } from "../schema.ts";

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
    signOut: { summary: "Ends the session.", params: null, result: object({ signedOut: boolean() }) },
  },
};
