/**
 * Passwords as people write them into notes: in many languages, in bold, in a table, or with what they are for.
 * So much else stands behind such words that only a value with a digit or a special sign counts.
 */

const NAMES = [
  "passwords?|passwd|pwd?|passcodes?|passphrases?|passkey|(?:recovery|backup) codes?",
  "passw[oö]rt(?:er)?|kennwort|zugangscode|wachtwoord|lösenord|adgangskode|passord|salasana",
  "mot de passe|mots de passe|contrase[ñn]as?|senhas?|parola|hasło|heslo|jelszó|şifre|пароль|密码|密碼|パスワード|비밀번호",
].join("|");
/** "for the barn", "vom Router". */
const PURPOSE = String.raw`(?:[ \t](?:for|of|to|at|on|für|vo[nm]|zu[mr]?|de|du|des|pour|del?|para|do|da|van|voor)[ \t][^\n:=|]{1,40}?)?`;
const IS = String.raw`[ \t]{1,3}(?:is|are|was|were|ist|sind|war|waren|lautet|lauten|est|sont|es|son|é|è|är|er|jest)[ \t:]{1,3}`;
const MARKS = "[*_`\"']{0,3}";
const NOTED = new RegExp(
  String.raw`(?<![A-Za-z\d_.-])(?<name>${NAMES})${MARKS}${PURPOSE}(?<between>${IS}|[ \t]{0,3}(?:=>|[:：=|–—-])[ \t]{0,3}|[ \t]{1,3}|[ \t]{0,3}[:：]?[ \t]{0,3}\r?\n\s{0,3}(?:[-*•][ \t])?)${MARKS}[ \t]?${MARKS}(?<value>[^\s"'\x60|,;*<>]{5,64})`,
  "dgiu",
);
/** A call, a path, a place to fill in, an address, or the name of a method that hides passwords. */
const NO_PASSWORD = /[(){}[\]/\\…]|@.+\.|^(?:sha|md|argon|bcrypt|scrypt|pbkdf|aes|rsa|base|utf|oauth|v)-?\d/i;
const DIGIT_AND_LETTER = /(?=.*\d).*\p{L}/u;
/** For a value that nothing but white space parts from the word before it. */
const LOOKS_INVENTED = /[\p{L}\d][!@#$%^&+~?][\p{L}\d]|^(?=.*\p{Ll})(?=.*\p{Lu})(?=.*\d.*\d)/u;

/** "hunter2, Tr0ub4dor&3 and …": what follows the first value of a list, or a list's next line. */
const NEXT =
  /["'`*_]{0,3}(?:[ \t]{0,3}(?:[,;/|]|\r?\n[ \t]{0,8}[-*•])[ \t]{0,3}(?:(?:and|or|und|oder|et|ou|y|o)[ \t])?|[ \t](?:and|or|und|oder|et|ou|y|o)[ \t])["'`*_]{0,3}(?<value>[^\s"'`|,;*<>]{5,64})/duy;

const spanOf = (start: number, value: string) => [start, start + value.replace(/[.:]+$/, "").length] as const;

/** What follows a single password may be anything else, so that must look like a password by itself. */
function* findNextInList(text: string, end: number, looks: RegExp) {
  for (NEXT.lastIndex = end; ; ) {
    const { groups, indices } = NEXT.exec(text) ?? {};
    const [start] = indices?.groups?.value ?? [];
    const value = groups?.value ?? "";
    if (start === undefined || NO_PASSWORD.test(value) || !looks.test(value)) return;
    yield spanOf(start, value);
  }
}

const PLURAL = /(?:s|wörter)$|^mots/i;

/** "login: ada / …" */
const LOGIN =
  /(?<![\p{L}\d_.-])(?:log-?in|credentials?|user(?:name)?|zugangsdaten|anmeldedaten|benutzer(?:name)?|identifiants?|credenciales|usuario)[*_`]{0,3}[ \t]{0,3}[:=][*_`]{0,3}[ \t]{0,3}(?<name>[^\s"'`|,;:/<>]{1,64})(?<between>[ \t]{0,3}[/|,;:][ \t]{0,3}|[ \t]{1,3})[*_`"']{0,3}(?<value>[^\s"'`|,;*<>]{5,64})/dgiu;

const HAS_DIGIT_INSIDE =
  /^(?=.*\d)(?:.*[\p{L}\d][!@#$%^&+~?][\p{L}\d]|(?=.*\p{Ll})(?=.*\p{Lu}).*\p{L}\d+\p{L})/u;

/** "hunter2", "Summer2024": nearly all that stands so behind a name and a stroke is its password. */
const WORD_AND_NUMBER = /^\p{L}{3,}\d{1,6}[!?#$%&*+]?[.:]?$/u;
/** What else bears a number there: systems, protocols, machines, places and dates. */
const NUMBERED =
  /^(?:win(?:dows)?|mac(?:os)?|ios|android|ubuntu|debian|fedora|chrome|firefox|safari|edge|python|node|java|php|o?auth|https?|ipv|utf|web|tty|pts|port|host|server|machine|laptop|desktop|client|router|vlan|page|line|row|step|phase|stage|part|chapter|option|version|ver|rev|build|release|room|floor|desk|building|raum|zimmer|team|group|site|zone|day|week|jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)\d/i;

function looksLikeLogin(name: string, between: string, value: string): boolean {
  // Behind an address nothing else has a digit.
  if (/@.+\./.test(name)) return DIGIT_AND_LETTER.test(value);
  const isPair = /[/|:]/.test(between) && WORD_AND_NUMBER.test(value) && !NUMBERED.test(value);
  return isPair || HAS_DIGIT_INSIDE.test(value);
}

function* findLogins(text: string) {
  for (const { groups = {}, indices } of text.matchAll(LOGIN)) {
    const { name = "", between = "", value = "" } = groups;
    const [start] = indices?.groups?.value ?? [];
    if (start === undefined || NO_PASSWORD.test(value)) continue;
    if (looksLikeLogin(name, between, value)) yield spanOf(start, value);
  }
}

export function* findNotedPasswords(text: string) {
  let endOfList = 0;
  for (const { groups = {}, indices } of text.matchAll(NOTED)) {
    const { name = "", between = "", value = "" } = groups;
    const [start, end] = indices?.groups?.value ?? [];
    if (start === undefined || end === undefined || NO_PASSWORD.test(value)) continue;
    const isNamed = between.trim() !== "" && DIGIT_AND_LETTER.test(value);
    if (isNamed || LOOKS_INVENTED.test(value)) yield spanOf(start, value);
    // A list that holds such words itself is gone through once.
    if (between.trim() === "" || start < endOfList) continue;
    for (const span of findNextInList(text, end, PLURAL.test(name) ? DIGIT_AND_LETTER : LOOKS_INVENTED)) {
      yield span;
      endOfList = span[1];
    }
  }
  yield* findLogins(text);
}

/** The words that bring a wallet or a vault back. */
const PHRASE =
  /(?:(?:[Ss]eed|[Rr]ecovery|[Bb]ackup|[Ss]ecret)[ -](?:phrase|words)|[Mm]nemonic|[Ss]eed)(?: is)?[:=\s]{1,4}((?:[a-z]{3,8}[ ,\n]{1,3}){11,23}[a-z]{3,8})\b/dg;

export function* findRecoveryPhrases(text: string) {
  for (const { indices } of text.matchAll(PHRASE)) if (indices?.[1]) yield indices[1];
}
