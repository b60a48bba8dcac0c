/** The Ed25519 keys whose signatures this build accepts on an update manifest. */

/** Stands here until the release owner's public key replaces it; it verifies nothing. */
export const UPDATE_KEY_PLACEHOLDER = "The release owner's public key";

export const UPDATE_PUBLIC_KEYS: readonly string[] = [UPDATE_KEY_PLACEHOLDER];
