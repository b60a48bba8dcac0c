/** The device identity and its 24-word recovery phrase. */
import { array, boolean, literal, object, optional, text } from "../schema.ts";

/**
 * Only `getStatus` answers with this. `accountType` and `attestationStatus` are required and use
 * "none" for absence, while `fingerprint` and `attestedEmail` are simply left out, so a caller
 * must handle both ways of saying that nothing is there.
 */
const identityStatus = object({
  configured: boolean(),
  accountType: literal("anonymous", "email-linked", "team", "none"),
  fingerprint: optional(text()),
  attestationStatus: literal("none", "local-only", "server-confirmed"),
  attestedEmail: optional(text()),
  recoveryPhrasePending: boolean(),
  recoveryPhraseBackedUp: boolean(),
});
/**
 * Exactly 24 non-empty words: a list of 23 or 25 does not fit the shape. Both methods that hand
 * out words share it, whereas `restoreFromRecoveryPhrase` takes the phrase as one text, so this
 * count is not checked there.
 */
const phraseWords = array(text(1), { minLength: 24, maxLength: 24 });

/**
 * A new identity from `createAnonymous` stays pending: `revealRecoveryPhrase` gives its words
 * until `confirmRecoveryPhrase` ends that stage, or `discardPendingIdentity` drops it. After that
 * the words come from `showRecoveryPhrase`, and `markRecoveryPhraseBackedUp` records the later
 * backup. The two acknowledgement flags are required booleans, but the shape accepts false as well
 * as true.
 */
export const identity = {
  summary: "The device identity and its 24-word recovery phrase.",
  methods: {
    getStatus: {
      summary: "Whether there is an identity, whether it is backed up, and its account.",
      params: null,
      result: identityStatus,
    },
    createAnonymous: {
      summary: "Creates an identity whose phrase the user must write down next.",
      params: object({ acknowledgedNoRecovery: boolean() }),
      result: object({ fingerprint: text(1), recoveryPhraseIssued: boolean() }),
    },
    revealRecoveryPhrase: {
      summary: "The words of a new identity, until the user has confirmed them.",
      params: null,
      result: object({ phraseWords }),
    },
    confirmRecoveryPhrase: {
      summary: "Records that the user has written the words down.",
      params: null,
      result: object({ confirmed: boolean() }),
    },
    discardPendingIdentity: {
      summary: "Throws away an identity that was never confirmed.",
      params: object({ acknowledgedPermanentLoss: boolean() }),
      result: object({ discarded: boolean() }),
    },
    canRestore: {
      summary: "Whether a phrase may be restored here: the device is paired with no other one.",
      params: null,
      result: object({ possible: boolean() }),
    },
    restoreFromRecoveryPhrase: {
      summary: "Restores an identity from the words that the user enters.",
      params: object({ candidateRecoveryPhrase: text(1) }),
      result: object({ fingerprint: text(1) }),
    },
    attestEmail: {
      summary: "Links the identity to an account, creating an identity if there is none.",
      params: object({ email: text(3) }),
      result: object({ attested: boolean() }),
    },
    createSilent: {
      summary: "Makes sure that there is an identity, without any ceremony.",
      params: null,
      result: object({ fingerprint: text(1), created: boolean() }),
    },
    showRecoveryPhrase: {
      summary: "The words of the present identity, for a later backup.",
      params: null,
      result: object({ phraseWords }),
    },
    markRecoveryPhraseBackedUp: {
      summary: "Records that the user has checked a backup of the words.",
      params: null,
      result: object({ backedUp: boolean() }),
    },
  },
};
