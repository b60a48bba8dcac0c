const SHORTEST = 12;

/** What is wrong with a password that somebody wants to set; nothing when it will do. */
export const newPasswordError = (password: string): string =>
  password.length < SHORTEST ? `Password must be at least ${SHORTEST} characters` : "";
