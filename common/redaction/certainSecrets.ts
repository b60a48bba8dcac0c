/**
 * Secrets in a text to which nothing is put back, such as a model's answer. Ordinary code and data must stay whole there, so a
 * word near the value does not make it a secret: a key has a known form, or is a random value that is assigned to its name.
 */
import { type Detector, SECRETS } from "./detectors.ts";
import { isMixed } from "./listedSecrets.ts";
import { findNamedSecrets, isLongAndRandom } from "./namedSecrets.ts";

const ASSIGNED = /(?:[:=]>?\s{0,8}|\bbearer\s)\\?["'`]?$/i;
/** So much of a value shows what it is. */
const SHOWN = 200;

const assignedSecret: Detector = {
  id: "assigned_secret",
  label: "Assigned secret",
  *find(text) {
    for (const [start, end] of findNamedSecrets(text)) {
      const value = text.slice(start, Math.min(end, start + SHOWN));
      const isRandom = isMixed(value) || (/\d/.test(value) && isLongAndRandom(value));
      if (isRandom && ASSIGNED.test(text.slice(Math.max(0, start - 12), start))) yield [start, end] as const;
    }
  },
};

export const CERTAIN_SECRETS: readonly Detector[] = [
  ...SECRETS.filter(({ id }) => id !== "contextual_secret"),
  assignedSecret,
];
