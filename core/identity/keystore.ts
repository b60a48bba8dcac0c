/** The daemon needs the credential store too, so it lies outside of the core. */
export * from "#node/keystore.ts";
