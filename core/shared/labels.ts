/**
 * Fixed labels of keys and signatures. Every device of a user derives with the same ones, so a change to any
 * of them locks people out of what earlier builds wrote. Key-derivation contexts are exactly 8 bytes.
 */

/** Seeds of a device's signing pair and of its ML-KEM pair. */
export const DEVICE_SIGN_CONTEXT = "crvdsign";
export const DEVICE_KEM_CONTEXT = "crvdvkem";

/** The seed of the keys that open an export, from the identity's own. */
export const RECOVERY_CONTEXT = "crvrecov";

/** First bytes of the HKDF info of every wrapped vault key. */
export const HYBRID_INFO = "corvane/vaultwrap1";

/** The two seeds of the peer node's signing identity. */
export const WSP_ED_SEED_CONTEXT = "crvwspes";
export const WSP_DSA_SEED_CONTEXT = "crvwspds";

/** Opens the text that a device signs to prove its id to a peer. */
export const HELLO_PREFIX = "corvane-hello-v1";

/** The identity signs this text; the beacon key of the local network comes from the signature. */
export const LAN_BEACON_KEY_LABEL = "corvane-lan-beacon-key-v1";

/** The on-device index takes its key from the personal vault under this context. */
export const RETRIEVAL_KEY_CONTEXT = "crvretrv";

/** And the search of the vault's conversations from the device's seed: no other device reads it. */
export const CONVERSATION_RECALL_CONTEXT = "crvrecal";
