/** What the rest of the core process knows of the device identity and of the credential store behind it. */

import type { RecoveryKeys } from "../vault/types.ts";

export type { Keystore } from "#node/keystore.ts";

/** The part of the identity that device discovery and pairing use. */
export interface IdentityFacade {
  /** The identity's Ed25519 public key (64 hex digits), or null while there is no usable identity. */
  getPublicKey(): Promise<string | null>;
  /** Signs the text's UTF-8 bytes with the identity key; both fields are hex. */
  signChallenge(message: string): Promise<IdentitySignature>;
}

export interface IdentitySignature {
  publicKey: string;
  signature: string;
}

export type AttestationStatus = "none" | "local-only" | "server-confirmed";

export interface IdentityStatus {
  configured: boolean;
  accountType: "none" | "anonymous" | "email-linked";
  attestationStatus: AttestationStatus;
  recoveryPhrasePending: boolean;
  recoveryPhraseBackedUp: boolean;
  fingerprint?: string;
  attestedEmail?: string;
}

/** Every operation behind the bridge's `identity` namespace, and `unlinkEmail` for the account's sign-out. */
export interface IdentityStore extends IdentityFacade {
  getStatus(): Promise<IdentityStatus>;
  createSilent(): Promise<{ fingerprint: string; created: boolean }>;
  showRecoveryPhrase(): Promise<{ phraseWords: string[] }>;
  markRecoveryPhraseBackedUp(): Promise<{ backedUp: true }>;
  createAnonymous(payload: {
    acknowledgedNoRecovery: boolean;
  }): Promise<{ fingerprint: string; recoveryPhraseIssued: true }>;
  revealRecoveryPhrase(): Promise<{ phraseWords: string[] }>;
  confirmRecoveryPhrase(): Promise<{ confirmed: true }>;
  discardPendingIdentity(payload: { acknowledgedPermanentLoss: boolean }): Promise<{ discarded: true }>;
  canRestore(): Promise<{ possible: boolean }>;
  restoreFromRecoveryPhrase(payload: { candidateRecoveryPhrase: string }): Promise<{ fingerprint: string }>;
  /** What opens an exported vault: of the present identity, or of the one whose words are given. */
  getRecoveryKeys(candidateRecoveryPhrase?: string): Promise<RecoveryKeys>;
  attestEmail(payload: { email: string }): Promise<{ attested: true }>;
  unlinkEmail(): Promise<{ unlinked: boolean }>;
}
