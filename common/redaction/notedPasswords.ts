/**
 * Passwords as people write them into notes: in many languages, in bold, in a table, or with what they are for.
 * So much else stands behind such words that only a value with a digit or a special sign counts.
 */
import { listMatches } from "../listMatches.ts";
import { findAlsoOpened } from "./accessCodes.ts";
import { isLongAndRandom } from "./namedSecrets.ts";
import { ARTICLES, anyOf, IS_WORDS, OTHER_LETTER, PLACES, PREPOSITIONS, SERVICES } from "./noteWords.ts";

/** A letter or a hyphen in front belongs to these: "WLAN-Passwort", "wifiwachtwoord". */
const NAMES = anyOf(
  `passwords?|passcodes?|passphrases?|passwort|passwörter|wlan-schlüssel|kennwort|zugangscode|wachtwoord|wachtwoorden
  mot de passe|mots de passe|motdepasse|contraseñas?|contrasenyes?|contrasenya|senhas?|palavra-passe|parola d'ordine|mdp`,
  String.raw`pass?wrod|passowrd|pass?wrd|pasword|paswort|(?:(?:wi-?fi|wlan|wpa\d?|router|network)[ -](?:security )?(?:key|code|schlüssel)|(?:wlan-)?netzwerkschlüssel|(?:kablosuz|wi-?fi|modem)(?: ağ)? anahtarı|(?:cl[ée]|clave|chiave)(?: d[ei])?(?: la)? (?:wi-?fi|wlan|wpa\d?|sécurité|securite|seguridad|sicurezza|réseau|red|rete))(?: \((?:wpa|wep)[^)\n]{0,12}\))?|clave(?=[*_]{0,3}[ \t]?(?:[:=–—→]|-[ \t])| de)`,
);
/** These take endings: "lösenordet", "salasanani", "şifremiz". */
const NAMES_WITH_ENDINGS = anyOf(
  `lösenord|adgangskode|kodeord|passord|salasana|salasõna|parool|parol|hasł|hesl|gesl|lozink|zapork|jelsz
  şifre|şifrə|slaptažod|fjalëkalim|mật khẩu|kata sandi|kata laluan|lykilorð|wagwoord|contrasinal|pasahitz|pasvort|nenosiri|neno la siri|nywila|cyfrinair|gyfrinair|pasfhocal`,
  // Greek in Latin letters, where it also names what is sold.
  String.raw`k[ow]dikos(?=[^\n]{1,40}[a-z]\d)`,
);
const SHORT_NAMES = `passwd|pwd?|psw|passkey|(?:recovery|backup) codes?|(?:ww|lösen|sandi|mk(?<=(?:tk|id|user)[ :][^\n]{1,60}mk))(?=[ \t]?[:=])|pass(?<=(?:my|mi|mein|mon)[ \t]pass)(?=[ \t](?:${IS_WORDS})[ \t])`;
/** "for the barn", "vom Router", "Kata sandi wifi". */
const PURPOSE = String.raw`(?:[ \t](?:${SERVICES}|(?:saya|ko|langu)(?=[ \t]\S{0,40}\d))(?![\p{L}\d]))?(?:[ \t](?:(?:${PREPOSITIONS})[ \t]|(?:dell|d)['’])[^\n:=|]{1,80}?)?`;
const IS = String.raw`[ \t]{1,3}(?:${IS_WORDS}|heißt|heisst)[ \t:]{1,3}(?:(?:now|jetzt|nun|maintenant|ahora|adesso|agora|nu)[ \t])?`;
export const MARKS = "[*_`\"'“”„«‘’]{0,3}";
/** Of a value as it stands in a note. A star may be bold letters' end, and a bracket that of "(Passwort: …)". */
export const NOTED_CHARACTER = "(?:[^\\s\"'`|,;*<>“”„»’)]|\\*(?=[^\\s*])|\\)(?![.,;:!?]?(?:\\s|$)))";
const VALUE = `${NOTED_CHARACTER}{5,64}`;
const NAME = new RegExp(`(${SHORT_NAMES})|${NAMES}|${NAMES_WITH_ENDINGS}`, "gi");
const SAYS = String.raw`${IS}|['’]s[ \t]{1,3}|[ \t]{0,3}(?:=>|[:=|–—])[ \t]{0,3}|[ \t]{1,3}(?:-|(?:->|→)(?=[ \t]{1,3}\S{5,64}(?:[.,;]\s|[ \t]{0,8}(?:\r?\n|$))))[ \t]{1,3}`;
const FOLLOWS = String.raw`[ \t]{1,3}|[ \t]{0,3}:?[ \t]{0,3}\r?\n\s{0,3}(?:[-*•][ \t])?`;
const NAMED = new RegExp(
  String.raw`(${SHORT_NAMES}|${NAMES}|(?:${NAMES_WITH_ENDINGS})\p{L}{0,6})${MARKS}`,
  "iuy",
);
/** What follows the name. With the names themselves, so many patterns would be too much for the engine to keep compiled. */
const writeNoted = (purpose: string, between = `${SAYS}|${FOLLOWS}`) =>
  new RegExp(String.raw`${purpose}(?<between>${between})${MARKS}[ \t]?${MARKS}(?<value>${VALUE})`, "diuy");
const NOTED = writeNoted(PURPOSE);
/** "The password of our harbour wifi is …": a word of the purpose is none that follows. */
const NOTED_WITH_PURPOSE = writeNoted(PURPOSE, SAYS);
/** "The password that I use there is …", "Das Passwort im Büro ist …" */
const NOTED_WITH_PLACE = writeNoted(
  String.raw`[ \t](?:${PLACES}|under|there|here|that|which|i|we|you|he|she|they|wir|ich|das|que|qui)(?:[ \t][^\n:=|.;?!]{1,40}?)?`,
  IS,
);
/** "gmail.com", but no file of code. */
const SITE = String.raw`[a-z][\w-]{1,40}(?:\.[a-z][\w-]{1,20})?\.(?!(?:[cjt]s|go|kt|md|py|r[bs]|sh)[ \t:=])(?:com|org|net|gouv|[a-z]{2})(?=[ \t:=])`;
/** "Mot de passe administrateur : …", "Tu contraseña temporal es …", "Passwort amazon.de: …" */
const NOTED_WITH_KIND = writeNoted(
  String.raw`(?:[ \t]\(?(?!manager|generator|polic|hash|encrypt|algor|gestor|verwalt)(?:[^\s\d:=|.,;()]{2,20}|${SITE})\)?){1,3}`,
  SAYS,
);
/** "to" also stands for "is": "hasło to …" names no purpose that goes on up to the next line. */
const NOTED_AT_ONCE = writeNoted("");

/** "รหัส" is any code; beside an account, or for one, it is the password: "รหัสเฟส", "ไอดี somchai รหัส …". */
const THAI_CODE = String.raw`รหัส(?:(?=เฟ[สซ]|ไอจี|อินสตา|ไลน์|เน็ต|อินเทอ?ร์เน็ต|อีเมล|เมล|คอม|โน้ตบุ๊ก|เกม|แอป|ยูทูบ)|(?<=(?:ไอดี|ยูส|ชื่อผู้ใช้|เมล|user|@)[^\n]{1,60}รหัส)(?=[ \t:]))`;
/** In other scripts, Latin letters and digits behind such a word are the password, whatever stands between. */
const FOREIGN_NAMES = anyOf(
  `парол|лозинк|құпиясөз|құпия сөз|συνθηματικό|كلمة المرور|كلمة مرور|كلمة السر|كلمة سر|الرقم السري|رمز عبور|رمز الدخول|باسورد|باسوورد
  گذرواژه|رمز من|کلمه عبور|پسورد|סיסמ|पासवर्ड|कूटशब्द|পাসওয়ার্ড|비밀번호|비번|패스워드|암호는|パスワード|暗証番号|密码|密碼|口令|รหัสผ่าน|พาสเวิร์ด|รหัส wi-?fi|รหัสไวไฟ
  ססמ|پاس ورڈ|پاسورڈ|கடவுச்சொ|பாஸ்வேர்ட|పాస్‌వర్డ్|પાસવર્ડ|ਪਾਸਵਰਡ|ಪಾಸ್‌ವರ್ಡ್|പാസ്‌വേഡ്|പാസ്‌വേർഡ്|പാസ്‌വേര്‍ഡ്|මුරපද|පාස්වර්ඩ්|პაროლ|գաղտնաբառ|нууц үг|የይለፍ ቃ|ពាក្យសម្ងាត់|លេខសម្ងាត់|ລະຫັດຜ່ານ|စကားဝှက်|合言葉`,
  String.raw`(?<!ταχυδρομικ[όο]ς )κωδικ[όο](?!ς (?:προϊ[όο]ν|πελ[άα]τ|ε[ίι]δο|παραγγελ))|암호(?=[ \t]?[:：])|(?<![\p{sc=Katakana}ー])パス(?=[:：][ \t]?(?=\S{0,40}\d)[^\s./\\_]{5,64}(?:\s|$))|password(?=[ \t]?${OTHER_LETTER})|pw(?=は)|(?:暗号化|セキュリティ|ネットワーク)キー|${THAI_CODE}`,
);
/**
 * An ending, or all that the password is for where a script has no blanks: "รหัสผ่านเฟซบุ๊กของผมคือ …". So long a sentence
 * may also name a machine, unless a word for "is", a sign or a word with a number follows.
 */
const JOINED = String.raw`(?:[\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]{13,48}(?:(?<=คือ|เป็น|ว่า|ແມ່ນ|គឺ)|(?=[ \t]{0,3}[:=]|[ \t][a-z]{3,40}\d{2,6}(?![a-z\d])))|[^\0-\x7f]{0,12})`;
const FOREIGN = new RegExp(
  String.raw`(?:${FOREIGN_NAMES})${JOINED}${MARKS}(?:[ \t](?:(?:[^\0-\x7f–—→]|\b-\b|-(?=[^\0-\x7f])){1,16}|wi-?fi|wlan|e-?mail)){0,4}(?:[ \t]{0,3}(?:->|[:=|→–—-])${MARKS}[ \t]{0,3}${MARKS}(?<named>${VALUE})|[ \t]{0,3}:?${MARKS}[ \t]{0,3}\r?\n[ \t]{0,8}(?<below>(?:[!-~\p{sc=Cyrillic}\p{sc=Greek}]{8,64}|(?<=:[ \t]{0,3}\r?\n[ \t]{0,8})[!-~]{6,7}))(?=[ \t]{0,8}(?:\r?\n|$))|[ \t]${MARKS}(?<word>(?:\p{L}{3,40}\d{2,6}|[\p{sc=Greek}\p{sc=Cyrillic}\p{sc=Hebrew}]{6,40}\d)[!?#$%&*+]?)(?![\p{L}\d])|[ \t]{0,3}${MARKS}(?<value>[!-~]{5,64}))`,
  "dgiu",
);
/** A call, a path, a place to fill in, an address, a type or number in code, or the name of a method that hides passwords. */
const NO_PASSWORD =
  /\dArray\b|\d(?:characters?|chars?|letters|digits|days|zeichen|stellen|tage)$|^0x[\da-f]+$|[(){}[\]/\\…]|^[^@]*@.+\.\p{L}|%%|%[\d.$-]*s|^(?:sha|md|argon|bcrypt|scrypt|pbkdf|aes|rsa|base|utf|oauth|socksv|pkcs#|x\.|iso|iso-8859|v)-?\d{1,4}(?:\p{L}{0,4}\d?$|[^\p{L}\d])/iu;
const DIGIT_AND_LETTER = /^(?=.*\d).*\p{L}/u;
/** For a value that nothing but white space parts from the word before it. */
const LOOKS_INVENTED = /[\p{L}\d][!@#$%^&+~?][\p{L}\d]|^(?=.*\p{Ll})(?=.*\p{Lu})(?=.*\d.*\d)/u;

/** "hunter2, Tr0ub4dor&3 and …": what follows the first value of a list, or a list's next line. */
const NEXT =
  /["'`*_]{0,3}(?:[ \t]{0,3}(?:[,;/|]|\r?\n[ \t]{0,8}[-*•])[ \t]{0,3}(?:(?:and|or|und|oder|et|ou|y|o)[ \t])?|[ \t](?:and|or|und|oder|et|ou|y|o)[ \t])["'`*_]{0,3}(?<value>[^\s"'`|,;*<>]{5,64})/duy;

const spanOf = (start: number, value: string) =>
  [start, start + value.replace(/(?<![.:।。])[.:।。]+$/, "").length] as const;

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

const PLURAL = /(?:s|wörter|woorden)$|^mots/i;

/** "login: ada / …" */
const LOGIN =
  /(?<![\p{L}\d_.-])(?:log-?in|credentials?|user(?:name)?|zugangsdaten|anmeldedaten|(?:zugang|einloggen mit|accès|accesso?)(?=[^\n]{0,80}[/|][^\n]{0,40}[\p{L}\d][!@#$%^&+~?][\p{L}\d])|benutzer(?:name)?|identifiants?|credenciales|usuario|kullanıcı adı|όνομα χρήστη|логин|пользователь|اسم المستخدم|שם משתמש|यूज़रनेम|ユーザー名|用户名|用戶名|아이디|ชื่อผู้ใช้)[*_`]{0,3}[ \t]{0,3}[:=][*_`]{0,3}[ \t]{0,3}(?<name>[^\s"'`|,;:/<>]{1,64})(?<between>[ \t]{0,3}[/|,;:][ \t]{0,3}|[ \t]{1,3})[*_`"']{0,3}(?<value>[^\s"'`|,;*<>]{5,64})/dgiu;

const HAS_DIGIT_INSIDE =
  /^(?=.*\d)(?:.*[\p{L}\d][!@#$%^&+~?][\p{L}\d]|(?=.*\p{Ll})(?=.*\p{Lu}).*\p{L}\d+\p{L})/u;

const HAS_SIGN_INSIDE = /[\p{L}\d][!@#$%^&+~?*][\p{L}\d]/u;

/** "Lena&Paul", but no part of an address or of code. */
const WORDS_WITH_SIGN = /^[\p{L}\d]*\p{L}{2}[!#$%&*+~]\p{L}{2}[\p{L}\d]*[.!?]?$/u;

/** "hunter2", "Summer2024": nearly all that stands so behind a name and a stroke is its password. */
const WORD_AND_NUMBER = /^\p{L}{3,}\d{1,6}[!?#$%&*+]?[.:]?$/u;
/** What else bears a number there: systems, protocols, machines, places and dates. */
const NUMBERED =
  /^(?:\d{1,2}-?)?(?:win(?:dows)?|mac(?:os|book)?|ios|iphone|ipad|galaxy|pixel|surface|xbox|playstation|ps|office|excel|word|outlook|powerpoint|exchange|sharepoint|teams|postgres(?:ql)?|mysql|mariadb|oracle|keepass|bitwarden|esp|raspberry|rtx|gtx|gpt|android|ubuntu|debian|fedora|chrome|firefox|safari|edge|python|node|java|php|o?auth|https?|ipv|utf|web|tty|pts|port|host|server|machine|laptop|desktop|client|router|vlan|page|line|row|step|phase|stage|part|chapter|option|version|ver|rev|build|release|room|floor|desk|building|raum|zimmer|team|group|site|zone|day|week|chapter|kapitel|chapitre|cap[ií]tulo|capitolo|level|jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)[-_]?\d/i;

export const isNumbered = (value: string): boolean => NUMBERED.test(value) && !HAS_SIGN_INSIDE.test(value);

function looksLikeLogin(name: string, between: string, value: string): boolean {
  // Behind an address nothing else has a digit.
  if (/^[^@]*@.+\./.test(name)) return DIGIT_AND_LETTER.test(value);
  const isPair = /[/|:]/.test(between) && WORD_AND_NUMBER.test(value) && !isNumbered(value);
  return isPair || HAS_DIGIT_INSIDE.test(value);
}

/** An address and a password, each on a line of its own, as people list their accounts. "react@18.2.0" is a package. */
const BELOW_ADDRESS =
  /^[ \t]{0,20}[\w.+-]{1,64}@[\w.-]{1,80}\.[A-Za-z]{2,20}[ \t]{0,20}\r?\n[ \t]{0,20}(?<value>[^\s"'<>]{6,64})[ \t]{0,20}$/dgm;
const DATE_OR_SITE = /^\d{4}-\d\d-\d\d|\.\p{L}{2,10}$/u;

/** For a value that stands where a password does, as in a list of them. */
export const isPasswordInList = (value: string): boolean =>
  (DIGIT_AND_LETTER.test(value) || HAS_SIGN_INSIDE.test(value)) &&
  !NO_PASSWORD.test(value) &&
  !DATE_OR_SITE.test(value) &&
  !isNumbered(value);

export function* findLogins(text: string) {
  for (const { groups = {}, indices } of listMatches(text, BELOW_ADDRESS)) {
    const { value = "" } = groups;
    const span = indices?.groups?.value;
    const isOther = NO_PASSWORD.test(value) || isNumbered(value) || DATE_OR_SITE.test(value);
    if (span && DIGIT_AND_LETTER.test(value) && !isOther) yield span;
  }
  for (const { groups = {}, indices } of listMatches(text, LOGIN)) {
    const { name = "", between = "", value = "" } = groups;
    const [start] = indices?.groups?.value ?? [];
    if (start === undefined || NO_PASSWORD.test(value)) continue;
    if (looksLikeLogin(name, between, value)) yield spanOf(start, value);
  }
}

function* findInOtherScripts(text: string) {
  for (const { groups = {}, indices } of listMatches(text, FOREIGN)) {
    const { named, below, word, value = named ?? below ?? word ?? "" } = groups;
    const { groups: places } = indices ?? {};
    const [start] = places?.value ?? places?.named ?? places?.below ?? places?.word ?? [];
    if (start === undefined || NO_PASSWORD.test(value)) continue;
    const hasSign =
      /^[!-~]+$/.test(value) && (named !== undefined ? HAS_SIGN_INSIDE : WORDS_WITH_SIGN).test(value);
    if (!DIGIT_AND_LETTER.test(value) && !isLongAndRandom(value) && !hasSign) continue;
    // Below a heading such as "Смена пароля" stand dates, fields and numbers of goods, too.
    if (
      below &&
      (!isPasswordInList(below) || !/^(?:(?=[!-~]*[a-z])[!-<>-^`-~]+|\p{L}{4,}\d{2,6}[!?]?)$/u.test(below))
    )
      continue;
    // A sentence goes on behind it without a blank.
    const written = /^[!-~]{5,}/.exec(value)?.[0] ?? value;
    if (named || !isNumbered(written)) yield spanOf(start, written);
  }
}

function matchAt(text: string, index: number) {
  NAMED.lastIndex = index;
  const name = NAMED.exec(text)?.[1];
  if (!name) return undefined;
  const nameEnd = NAMED.lastIndex;
  const matchBehind = (pattern: RegExp) => {
    pattern.lastIndex = nameEnd;
    const match = pattern.exec(text);
    const { between = "", value = "" } = match?.groups ?? {};
    const [start, end] = match?.indices?.groups?.value ?? [];
    return start === undefined || end === undefined ? undefined : { name, between, value, start, end };
  };
  for (const pattern of [NOTED_AT_ONCE, NOTED_WITH_PURPOSE, NOTED_WITH_PLACE, NOTED_WITH_KIND]) {
    const noted = matchBehind(pattern);
    if (!noted || !isNamed(noted.between, noted.value)) continue;
    // So much is said of a password's kind that there only a value with a digit counts, and only if it ends the sentence.
    const isOther =
      !DIGIT_AND_LETTER.test(noted.value) ||
      isNumbered(noted.value) ||
      !ENDS_CLAUSE.test(text.slice(noted.end, noted.end + 40));
    if (pattern !== NOTED_WITH_KIND || !isOther) return noted;
  }
  return matchBehind(NOTED);
}

type Noted = NonNullable<ReturnType<typeof matchAt>>;

/** Only behind a name is the whole pattern tried: at each letter of a text that would take long. */
function* matchNoted(text: string) {
  let done = 0;
  for (const { 1: short, index } of listMatches(text, NAME)) {
    const isOther = (short ? /[\w.-]/ : /[\d_.]/).test(text.charAt(index - 1));
    if (index < done || isOther) continue;
    const noted = matchAt(text, index);
    if (!noted) continue;
    // The next line may begin with a name of its own.
    done = noted.between.includes("\n") ? noted.start : noted.end;
    yield noted;
  }
}

/** "rename password to password_hash2" */
const NAME_IN_CODE = /^[a-z]+(?:_[a-z\d]+)+$/;
/** "wifi code for the Arduino-Nano33" */
const BEHIND_ARTICLE = new RegExp(String.raw`(?<!\p{L})(?:${ARTICLES})[ \t]$`, "iu");
const ENDS_CLAUSE = /^[ \t]*(?:[.,;!?)]|\r?\n|$|(?:hai|nhé|nha|ạ|ya)(?!\p{L}))/u;
const ENDS_LINE = /^[ \t]*(?:\r?\n|$)/;
/** "a1b2c3d4" */
const MIXED = /^(?=.{8})[a-z]*\d+[a-z]+\d[a-z\d]*$/i;
/**
 * "wifi şifresi papatya77", "password marmot77 doesn't work": where nothing stands for "is". On a label or in a mail, the
 * password may have the next line for itself.
 */
function isUnsaid(text: string, { name, between, value: written, start, end }: Noted): boolean {
  const value = written.replace(/[.:]$/, "");
  // What follows the command is a user's name.
  if (isNumbered(value) || DATE_OR_SITE.test(value) || name === "passwd") return false;
  if (BEHIND_ARTICLE.test(text.slice(Math.max(0, start - 8), start))) return false;
  if (LOOKS_INVENTED.test(value)) return true;
  const after = text.slice(end, end + 40);
  if (between.includes("\n"))
    return (
      value.length >= (between.includes(":") ? 6 : 8) &&
      DIGIT_AND_LETTER.test(value) &&
      !value.includes("_") &&
      ENDS_LINE.test(after)
    );
  if (/["'“„«‘`]/.test(text.charAt(start - 1)))
    return DIGIT_AND_LETTER.test(value) && !NAME_IN_CODE.test(value);
  return (
    (MIXED.test(value) && ENDS_LINE.test(after)) ||
    /^\p{L}{4,}\d{2,6}\p{L}?[!?#$%&*+]?[.:]?$/u.test(value) ||
    (/^\p{L}{5,}\d[.:]?$|^\p{L}{2,}\d+\p{L}[\p{L}\d-]{2,}$|^\p{L}{4,}_\p{Lu}\p{Ll}{2,}\d{1,4}$|^\p{L}{3,}(?:-\p{L}{3,}){1,3}-?\d{1,4}$|^\p{Lu}\p{Ll}{3,}-\d{2,4}$/u.test(
      value,
    ) &&
      (value !== written || ENDS_CLAUSE.test(after)))
  );
}

const isNamed = (between: string, value: string) =>
  between.trim() !== "" &&
  (DIGIT_AND_LETTER.test(value) || isLongAndRandom(value) || WORDS_WITH_SIGN.test(value)) &&
  !(/^(?:to|->|→)$/.test(between.trim()) && (isNumbered(value) || NAME_IN_CODE.test(value)));

/** Also with what stands before it: "ל-Netflix". */
const SERVICE = String.raw`(?:[^\0-\x7f]{1,4}-)?[a-z][a-z\d.&+@_-]{0,40}`;
/** "пароль от Netflix: …", "הסיסמה ל-Gmail היא …": in other scripts, too, a name in Latin letters tells what it is for. */
const WITH_SERVICE = new RegExp(
  String.raw`(?:${FOREIGN_NAMES})[^\0-\x7f]{0,12}(?:[ \t][^\0-\x7f]{1,16}){0,3}[ \t]?[ \t(（]${SERVICE}(?:[ \t]${SERVICE})?[)）]?(?:[ \t][^\0-\x7f]{1,12}){0,2}(?:(?<sign>[ \t]{0,3}[:：=|][ \t]{0,3}|[ \t]{1,3}[–—-][ \t]{1,3})|[ \t]{1,3})${MARKS}(?<value>${VALUE})`,
  "dgiu",
);

function* findWithService(text: string) {
  for (const { groups, indices } of listMatches(text, WITH_SERVICE)) {
    const { value = "", sign } = groups ?? {};
    const [start = 0, end = 0] = indices?.groups?.value ?? [];
    // "Забыл пароль от роутера TP-Link AX3000": without a sign, what begins otherwise is a machine's model.
    const isTold =
      sign !== undefined ||
      (/^(?:\p{Ll}|\p{Lu}\p{Ll}{2,}(?:\p{Ll}{2}\d\d|\d+\p{Ll}))/u.test(value) &&
        /^[ \t]*(?:[.,;!)]|\r?\n|$|[^\0-\x7f])/.test(text.slice(end, end + 8)));
    if (isTold && isPasswordInList(value)) yield spanOf(start, value);
  }
}

function* findNoted(text: string) {
  let endOfList = 0;
  for (const noted of matchNoted(text)) {
    const { name, between, value, start, end } = noted;
    if (NO_PASSWORD.test(value)) continue;
    if (isNamed(between, value) || isUnsaid(text, noted)) yield spanOf(start, value);
    // A list that holds such words itself is gone through once.
    if (between.trim() === "" || start < endOfList) continue;
    for (const span of findNextInList(text, end, PLURAL.test(name) ? DIGIT_AND_LETTER : LOOKS_INVENTED)) {
      yield span;
      endOfList = span[1];
    }
  }
  yield* findInOtherScripts(text);
  yield* findWithService(text);
}

/** "The old password was Bluebell7, the new one is Bluebell8" */
const CHANGED = new RegExp(
  String.raw`[^\n\d:;]{0,24}(?<!\p{L})(?:new|neue[ns]?|nouveau|nueva|nuova|nova|nieuwe?|nowe|nové|nya|nye|uusi|yeni|новый|новий|νέος)(?:[ \t]one)?(?:[ \t](?:${IS_WORDS}))?[ \t]?:?[ \t]${MARKS}(?<value>${VALUE})`,
  "diuy",
);

function* findChanged(text: string, end: number) {
  CHANGED.lastIndex = end;
  const { groups: { value = "" } = {}, indices } = CHANGED.exec(text) ?? {};
  const [start] = indices?.groups?.value ?? [];
  if (start !== undefined && isPasswordInList(value)) yield spanOf(start, value);
}

export function* findNotedPasswords(text: string) {
  for (const span of findNoted(text)) {
    yield span;
    yield* findChanged(text, span[1]);
    yield* findAlsoOpened(text, span[1]);
  }
}

/** Any of them but English ones, with its endings. */
export const OTHER_NAMES = String.raw`(?!pass(?:word|code|phrase)|clave)(?:${NAMES}|(?:${NAMES_WITH_ENDINGS})\p{L}{0,6}|(?:${FOREIGN_NAMES})[^\0-\x7f]{0,6})${MARKS}`;
const ASKED = new RegExp(`(?<![\\w.$-])(?:${NAMES}|${NAMES_WITH_ENDINGS}|passwd|${FOREIGN_NAMES})`, "giu");
/** How far behind the question an answer stands. */
const REACH = 160;
const WORD =
  /(?<![^\s"'`*“„«(])(?:[\p{L}\d!#$%^&+~?*_-]\.?){6,63}[\p{L}\d!#$%^&+~?*_-](?=[.,;:)"'`*”“»]{0,3}(?:\s|$))/gu;
/** Letters, then signs between or behind them, and somewhere a digit: "Sunshine77!", "x7-Qq#2", "Heron.77!Road". */
const WITH_SIGN = /^(?=.*\d)(?=.*\p{L}{2})(?=.*[!#$%^&+~?*])[\p{L}\d]+(?:[.!#$%^&+~?*][\p{L}\d]*){1,6}$/u;
const NAME_AND_YEAR = /^\p{Lu}\p{Ll}{2,20}\d{2,6}$/u;

/**
 * "What was the password again?", and then "Ben: Sunshine77!", or a message of its own. What else stands near such a word
 * hardly ever looks like that.
 */
export function* findAnsweredPasswords(text: string) {
  let done = 0;
  for (const { index, 0: name } of listMatches(text, ASKED)) {
    const from = Math.max(done, index + name.length);
    const part = text.slice(from, index + name.length + REACH);
    done = from + part.length;
    for (const { 0: value, index: at } of listMatches(part, WORD)) {
      const isRandom = /^(?=.*\d)(?=.*[a-z].*[A-Z])[A-Za-z\d]+$/.test(value) && isLongAndRandom(value);
      if (!isRandom && !WITH_SIGN.test(value) && !NAME_AND_YEAR.test(value)) continue;
      if (!NO_PASSWORD.test(value) && !isNumbered(value))
        yield [from + at, from + at + value.length] as const;
    }
  }
}
