/** Passwords have no shape of their own: they are found by what stands in front of them. */
import type { Detector } from "./detectors.ts";

/** The word may end a longer name, as in DB_PASSWORD. Inside JSON text the quotes carry a backslash. */
const ASSIGNMENT =
  /(?:password|passwd|pwd|passcode|secret(?:[_-]?key)?)(?:\\?["'])?(?<operator>[ \t]{1,3}is\s{1,3}|[ \t]{0,3}(?:=>|:=|[:=])\s{0,3})(?:\\?"(?<double>[^"\n]{4,200}?)\\?"|'(?<single>[^'\n]{4,200})'|(?:\\?["'])?(?<bare>[^\s"',;]{6,}))/dgi;
/** A line of an environment file: the whole value is the secret, however short it is and whatever it looks like. */
const ENVIRONMENT_LINE =
  /(?:PASSWORD|PASSWD|_PASS|_PWD|SECRET(?:_KEY)?)=([^\s"'$\\][^\s"\\]{2,199})(?=[ \t]{0,20}(?:\r?\n|$))/dg;
const IN_ADDRESS = /:\/\/[^\s:@/]{0,64}:([^\s/"']{1,200})@/dg;
const BASIC_AUTHORIZATION = /authorization[\\"'\s:=]{1,8}basic\s{1,3}([A-Za-z0-9+/]{8,}={0,2})/dgi;

/** A call, an index, a path of names or a variable to be filled in: code that fetches a password, and is none. */
const EXPRESSION =
  /^(?:[A-Za-z_][\w.]*(?:\(|\[)|[A-Za-z_]+(?:\.[A-Za-z_]\w*)+\)*$|\$\{|\$[A-Z_]+$|\{\{|<\w|\[[A-Z_]+\d*[\]:])/;
/** Also a name in code, such as hashed_password. */
const PLAIN_WORD = /^[\p{L}_-]+[.!?:)*`]*$/u;
/** The value in `connect(password=db_password)`. */
const NAMED_ARGUMENT = /(?:^|_)(?:password|secret)$|\)$/;

function* findAssigned(text: string, takesPlainWords: boolean) {
  for (const { groups = {}, indices } of text.matchAll(ASSIGNMENT)) {
    const { operator, bare, double, single } = groups;
    const span = indices?.groups?.bare ?? indices?.groups?.double ?? indices?.groups?.single;
    const value = bare ?? double ?? single ?? "";
    if (!span || EXPRESSION.test(value)) continue;
    // In NAME=value, as in a file of settings, even a plain word is the secret.
    const isSetting = operator === "=" && !NAMED_ARGUMENT.test(value);
    if (bare && PLAIN_WORD.test(bare) && !isSetting && !takesPlainWords) continue;
    yield [span[0], bare?.endsWith(".") ? span[1] - 1 : span[1]] as const;
  }
}

function* findCaptured(text: string, pattern: RegExp) {
  for (const { 1: value = "", indices } of text.matchAll(pattern))
    if (indices?.[1] && !/^(?:\$\{|\{\{|<)/.test(value)) yield indices[1];
}

const password = (find: Detector["find"]): Detector => ({ id: "password", label: "Password", find });
const IN_REQUESTS = [IN_ADDRESS, BASIC_AUTHORIZATION].map((pattern) =>
  password((text) => findCaptured(text, pattern)),
);

/** For what is hidden from a vendor and put back afterwards: "my password is swordfish" counts. */
export const LIKELY_PASSWORDS = [
  password((text) => findCaptured(text, ENVIRONMENT_LINE)),
  password((text) => findAssigned(text, true)),
  ...IN_REQUESTS,
];

/** For what is stored for good: "The secret is patience." stays as it is. */
export const CERTAIN_PASSWORDS = [password((text) => findAssigned(text, false)), ...IN_REQUESTS];
