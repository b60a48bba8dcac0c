/** Titles are stored unencrypted, and are often made of a text's first words. */
import { createPseudonyms } from "./pseudonyms.ts";

export const hideSecretsInTitle = (title: string): string => createPseudonyms("credentials").hide(title);
