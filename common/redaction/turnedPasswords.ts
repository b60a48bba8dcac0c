/**
 * Passwords that stand in front of their name, behind "to", or right behind the name: "swordfish is our wifi password", "set the
 * password to swordfish", "netflix password swordfish". Such words say much else, so only a whole clause of that form counts.
 */
import { listMatches } from "../listMatches.ts";
import { isOtherCode } from "./accessCodes.ts";
import { isSecretWord } from "./formPasswords.ts";
import { isNumbered, OTHER_NAMES } from "./notedPasswords.ts";
import { anyOf, IS_WORDS, PREPOSITIONS, WIFI } from "./noteWords.ts";
import { isRemark } from "./plainPasswords.ts";

const NAMES = `(?:wi-?fi-?|wlan-?)?(?:pass ?words?|passcode|passphrase|passwort|kennwort|mot de passe|contraseña|clave|senha|wachtwoord|lösenord(?:et)?|hasło)`;
const MARKS = "[\"'“”„«»`*]{0,3}";
const WORD = String.raw`[\p{L}\d!#$%&+~?_-]{4,40}`;
/** What follows the name in other forms, too, so that it needs a letter and a digit. */
const INVENTED = String.raw`(?=\S{0,40}\d)(?=\S{0,40}\p{L})${WORD}`;
/** Where the clause ends. */
const END = String.raw`${MARKS}(?=[.!,;)]|[ \t]*(?:\r?\n|$)|[ \t](?:and|but|now|please|thanks|if|und|bitte|et|y|e|en)[ \t])`;
const OWNERS =
  "the|our|my|your|his|her|their|das|unser|mein|dein|le|notre|mon|ton|la|nuestra|mi|tu|nostra|mia|nossa|minha|het|ons|mijn";

const BEFORE_NAME = new RegExp(
  String.raw`(?<=(?:^|[\n.!?:;(])\s{0,8}(?:[-*•+]\s{1,3})?)${MARKS}(?<value>${WORD})${MARKS}[ \t](?:is|was|ist|war|est|es|è|é)[ \t](?:${OWNERS})[ \t](?:(?!not[ \t])[\p{L}’'-]{2,20}[ \t]){0,3}?${NAMES}(?!\p{L})(?=[ \t]{0,4}(?:[.,!;)]|\r?\n|$)|[ \t](?:for|of|to|für|vo[nm]|du|del?|van)[ \t])`,
  "dgiu",
);
const SET_TO = new RegExp(
  String.raw`(?:set|chang(?:ed?|ing)|reset|updated?|made?|switch(?:ed)?)[ \t](?:[\p{L}’'-]{1,20}[ \t]){0,4}?${NAMES}[ \t](?:from[ \t]${MARKS}(?<old>${WORD})${MARKS}[ \t])?to[ \t]${MARKS}(?<value>${WORD})${END}`,
  "dgiu",
);
const WAS_SET_TO = new RegExp(
  String.raw`${NAMES}[ \t](?:was|is|has been|got)[ \t](?:set|changed|reset|updated)[ \t](?:from[ \t]${MARKS}(?<old>${WORD})${MARKS}[ \t])?to[ \t]${MARKS}(?<value>${WORD})${END}`,
  "dgiu",
);
const SET_AUF = new RegExp(
  String.raw`${NAMES}[ \t](?:[\p{L}-]{1,20}[ \t]){0,2}?auf[ \t]${MARKS}(?<value>${WORD})${MARKS}(?=[ \t](?:geändert|gesetzt|setzen|ändern|umgestellt)(?!\p{L}))`,
  "dgiu",
);
/** "J'ai changé mon mot de passe en …": so much else follows there that only a value with a digit counts. */
const CHANGED_TO = new RegExp(
  String.raw`(?:changé|changer|cambi(?:é|ado|ar|ato|are)|mudei|mudar|alterei|zmieni(?:łem|łam|ć))[ \t](?:[\p{L}’'-]{1,20}[ \t]){0,3}?${NAMES}[ \t](?:en|por|a|in|con|para|na)[ \t]${MARKS}(?<value>${INVENTED})${END}`,
  "dgiu",
);
/** "A senha do Instagram da loja mudou para …" */
const HAS_CHANGED_TO = new RegExp(
  String.raw`${NAMES}(?:[ \t][\p{L}’'-]{1,20}){0,6}?[ \t](?:mudou|passou|cambió|cambiata|changé)[ \t](?:para|pra|a|por|in|en|pour)[ \t]${MARKS}(?<value>${INVENTED})${END}`,
  "dgiu",
);
/** "Zmieniłem hasło do wifi z … na …", "… von … auf … geändert": the name stands in front of both. */
const FROM_TO = new RegExp(
  String.raw`[ \t](?:vo[nm]|de|d[ao]|del|van|från|fra|ze?|s|с|з|від|από|từ|מ-?)[ \t]?${MARKS}(?<old>${INVENTED})${MARKS}[ \t](?:auf|zu|à|en|a|para|per|naar|till?|na|на|σε|sang|thành|ל-?)[ \t]?${MARKS}(?<value>${INVENTED})`,
  "dgiu",
);
/** "Wie stelle ich mein WLAN-Passwort von WPA2 auf WPA3 um?", "da sha1 a sha256" */
const STANDARD = /^(?:[a-z]{2,4}-?\d|sha-?\d{3}|version\d{1,3})[?!]?$/i;
const NAMED_BEFORE = new RegExp(
  String.raw`(?:${NAMES}|${OTHER_NAMES})(?:[ \t][^\s\d:=|.,;()]{1,20}){0,5}$`,
  "iu",
);
/** What somebody uses as their password, but not as their password manager. */
const USED_AS = new RegExp(
  String.raw`(?:use|using|used|take|type|enter|nimm|nehmen|utilise|usa)[ \t]${MARKS}(?<value>${WORD})${MARKS}[ \t](?:(?:everywhere|always|still|überall|immer|partout|toujours|siempre)[ \t])?(?:as|als|comme|como|come)[ \t](?:an?|ein|${OWNERS})?[ \t]?(?:(?!gest)[\p{L}’'-]{2,20}[ \t]){0,2}?${NAMES}(?!\p{L}|[ \t-](?:manage|vault|safe|stor|keep|generat|app|tool|program|solution))`,
  "dgiu",
);

/** "Is Sunflower!77 a strong password?", "„seeigel“ ist ein gutes Passwort": in quotes, it may be a plain word. */
const JUDGED = new RegExp(
  String.raw`(?<=^|[\s¿(])(?:["“„«'](?<quoted>[^\s"“”„«»]{4,40})["”“»']|(?<value>(?=[^\s\d]{0,40}\d)(?=[^\s\p{L}]{0,40}\p{L})[^\s"'(){}[\]]{6,40}))[ \t](?:(?:is|ist|est|es|è|é)[ \t])?(?:an?|ein|une?|una|uma?|een)[ \t](?:[\p{L}-]{1,20}[ \t]){0,3}?${NAMES}(?:[ \t](?:segura?|sicura|buena|buona|fuerte|fort[ea]?|sûr|solide|débil|debole|faible|fraca|válida|valida))?(?=[ \t]?(?:[.,!?;)]|\r?\n|$)|[ \t](?:for|für|pour|para|per|voor)[ \t])`,
  "dgiu",
);

/** What stands there in a sentence that tells no password. */
const NOBODY = new RegExp(
  `^(?:${anyOf(`pass|here|this|that|these|those|what|which|where|when|there|how|why|everything|nothing|something|anything|security|step|they|them|your|both|also|then|only|someone|anyone|continue|proceed
    login|log-in|sign|access|protect|unlock|confirm|default|none|null|empty|mine|yours|expire|never|always|prevent|start|enter|open|view|edit|save|send|stronger|longer|weaker|shorter|better|different|another|match|work|whatever|temporary|random
    whose|wessen|dove|dónde|donde|où|dies|dieses|hier|wo|was|welches|wann|etwas|nichts|anderes|ici|voici|ceci|cela|c'est|quel|quelle|aqui|esta|este|esto|cual|cuál|qual|questa|questo|quale|dit|waar|welk`)})$`,
  "iu",
);

/** "wifi password": what a password is for, whom it belongs to, and no verb such as in "reset gmail password". */
const NO_NOTE = new RegExp(
  `(?<!\\p{L})(?:${anyOf(`forgot|forgotten|forget|reset|resetting|change|changing|changed|remove|removing|find|finding|show|see|view|recover|recovery|get|set|enter|create|make|generate|strong|best|good|bad|wrong|invalid|incorrect
    saved|save|lost|no|without|with|use|using|need|needs|hack|crack|unlock|type|export|import|store|how|what|why|where|which|can|can't|cannot|is|are|was|to|a|an|any|each|every|for|by|via|than|and|or|if|when|as|in|on|from|of|one|some|this|that|these|your|asks
    vergessen|ändern|zurücksetzen|finden|anzeigen|auslesen|ohne|mit|kein|wie|was|wo|ein|changer|oublié|réinitialiser|trouver|sans|avec|un|une|comment|cambiar|olvidé|recuperar|ver|sin|con|una|cómo|cambiare|recuperare|senza|come|mudar|esqueci|um|uma|sem|wijzigen|vergeten|zonder|een|hoe`)})(?!\\p{L})`,
  "iu",
);
/** What else stands right behind it: its kind, what is done to it, and the places that ask for one. */
const COMPOUND = new RegExp(
  `^(?:${anyOf(`manager|reset|policy|policies|prompt|protect|field|file|files|database|hash|hashes|hashing|generat|strength|recover|storage|store|stored|autofill|auto-fill|authenticat|dialog|request|entry|entries|required|requirement|string|changing|change|changes|changed
    format|visib|support|source|based|mangling|combination|mode|command|pair|once|text|quer|service|confid|expir|specified|correct|incorrect|param|template|encrypt|content|caching|cache|cached|would|input|passed|handling|salt|option|function|cancel|argument|alternative
    from|history|constraint|modif|within|when|contain|defined|before|should|feature|echoed|aging|back|class|only|opts|suite|resolution|provision|issue|tool|straight|encod|repeat|case|variable|there|random|later|inactiv|avail|showing|immediate|after|length|given|dictionar|below
    assign|truncat|response|unchanged|forgot|wrong|invalid|missing|need|help|tips|ideas|idea|rules|rule|rotation|book|list|lists|sheet|keeper|vault|checker|tester|meter|breach|leak|leaked|attack|spray|crack|cracker|cracking|hack|hacker|hacked|hint|hints|question|login|logon|sign-in|sign
    page|screen|form|box|label|column|type|value|name|screenshot|location|backup|export|import|sync|sharing|share|shared|saved|saver|securit|secure|safety|best|advice|example|examples|test|tests|testing|valid|verif|confirm|regex|pattern|schema|model|object|number|char|word|words
    remind|letter|mail|email|notification|notice|problem|trouble|error|errors|fail|not|does|doesn't|isn't|don't|didn't|won't|keeps|please|again|here|thanks|asap|anymore|today|tomorrow|online|offline|free|game|iphone|ipad|android|windows|macbook|macos|linux|ubuntu|outlook
    gmail|google|chrome|firefox|safari|edge|excel|word|zip|router|fritz|wifi|wlan|wi-fi|netflix|instagram|facebook|whatsapp|yahoo|hotmail|icloud|apple|microsoft|amazon|paypal|ebay|telekom|vodafone|orange|free|steam|discord|mysql|postgres|wordpress|root|admin|sudo|bios|laptop|computer|phone
    generator|app|länge|regeln|falsch|richtig|safe|datei|liste|feld|schutz|hilfe|tipp|stärke|eingabe|gespeichert|geändert|abgelaufen|ungültig|pflicht|nicht|bitte|wieder|unbekannt|zurück|verloren|gesperrt|sicher
    oubli|perdu|incorrect|valide|modifi|sécuris|trop|actuel|nouveau|ancien|inchang|inconnu|requis|obligatoire|expiré|olvid|incorrect|correct|segur|actual|nueva|antigua|guardad|requerid|inválid|débil|fuerte|dimenticat|errat|sbagliat|scadut|attual|nuov|vecchi|salvat|sicur|debol|modificat
    esquec|errad|atual|nova|antiga|segura|fraca|vergeten|onjuist|verlopen|nieuw|oud|sterk|zwak|gewijzigd|opgeslagen|wijzig|kwijt|club|agent|callback|group|corrupt|mismatch|fehlt|inaktiv|erforder|juste|forte|fort|puarte|tres
    webkit|http|ontbreek|verander|vereist`)})`,
  "iu",
);
/** How verbs and adjectives end, which describe it there. */
const DESCRIBES =
  /(?:en|ern|eln|ed|ing|ly|tion|ung|ungen|[ai]d[oa]s?|[aiu]t[oaie]|[aá]ri[oa]|aires?|iv[oa]|if|ive|ée?|ente?|[nt]ale?|mente?|ndo|rta|etta|ssa|ssari[ae]|chiavi)$|^(?:ge|be|ver|er|ent|zer)\p{L}+t$/iu;
const DIRECT = new RegExp(
  String.raw`(?<![\p{L}\d_./-])(?:(?:wi-?fi|wlan)[ -]?)?(?:password|passcode|passphrase|pw|pwd|passwort|kennwort|mot de passe|contraseña|senha|wachtwoord)[ \t]${MARKS}(?<value>[\p{L}-]{4,40}\d{0,6})${MARKS}(?=[.!]?[ \t]{0,8}(?:\r?\n|$)|,|[ \t](?:please|thanks|bitte|danke|btw)(?!\p{L}))`,
  "dgiu",
);
/** "Passwort für die Cloud = haselnuss", "(pw: sunshine)": a word that ends its line or what stands in brackets. */
const BEHIND_SIGN = new RegExp(
  String.raw`(?<![\p{L}\d_./"'-])(?:(?:wi-?fi|wlan|gäste|gast|guest)[ -]?)?(?:password|passcode|passphrase|pw|pwd|passwort|kennwort|mot de passe|mdp|contraseña|clave|senha|wachtwoord)(?:[ \t](?:wi-?fi|wlan|e-?mail|router)|[ \t](?:${PREPOSITIONS})[ \t][^\n:=|.;?!]{1,40}?)?(?:[ \t]is)?[ \t]{0,3}[:=][ \t]{0,3}${MARKS}(?<value>[\p{L}-]{4,40}|\d{5,40})${MARKS}[ \t]{0,8}(?=[.!]?[ \t]{0,8}(?:\r?\n|$)|(?<=(?:^|\s)\([^()\n]{1,120})\))`,
  "dgiu",
);
/** "netflix ada@example.org / marmalade9" */
const BEHIND_ADDRESS =
  /@[\w-]{1,63}\.(?:[\w-]{1,40}\.){0,3}[A-Za-z]{2,20}(?:[ \t]{0,3}[/|:;,][ \t]{0,3}|[ \t][–-][ \t]|[ \t]{1,3})(?:pw|pass(?:word)?)?[ \t:]{0,2}(?<value>\p{L}{5,24}\d{1,6}[!?#$%&*+]?|\p{L}{3,24}\d{1,4}\p{L}{3,24}|\p{L}{3,24}@\d{2,6}[!?]?|(?=\D{0,40}\d)[^\s"'<>()/\\,;:=|.@]{1,24}[!#$%^&+~?*][a-z\d]{1,24})(?=[ \t]{0,8}(?:[.,;)]|\r?\n|$))/dgu;
/** "WLAN: Sonnenblume77", "wifi Home5G / Sunflower77"; routers have numbers, too. */
const BEHIND_WIFI =
  /(?<![\p{L}\d])(?:wi-?fi|wlan)[ \t]?[:=]?[ \t](?:[^\s/]{1,32}[ \t]?\/[ \t]?)?(?<value>(?!fritz|speed|easy|connect|vodafone|tp-?link|netgear|asus|unifi|linksys|orbi)\p{L}{5,24}\d{2,6}[!?#$%&*+]?)(?=[ \t]{0,8}(?:[.,;)]|\r?\n|$))/dgiu;
/** "La clave es girasol77"; "the key to something" is said in the same words. */
const CLAVE =
  /(?<!\p{L})clave es (?!covid)(?<value>(?=\S{0,40}\d)(?=\S{0,40}\p{L})[\p{L}\d!@#$%^&+~?*_-]{6,40})(?=[ \t]{0,8}(?:[.,;)]|\r?\n|$))/dgiu;
/** A word of any script; in some, two letters are one. */
const ANY_WORD = String.raw`(?:\p{sc=Han}{2,12}|\p{sc=Hangul}{2,20}|[\p{sc=Hiragana}\p{sc=Katakana}ー]{3,20}|[\p{L}\p{M}-]{4,40})`;
const LINE_END = String.raw`${MARKS}(?=[.!]?[ \t]{0,8}(?:\r?\n|$))`;
const OF_ACCOUNT = String.raw`(?:(?:netflix|spotify|router|wi-?fi|wlan|вай-?фа[йя])\p{L}{0,4}|${WIFI})`;
/** "Le code wifi est …", "رمز الواي فاي …": as common words as these count only beside it, and no such password is shorter. */
const WIFI_CODES = anyOf(
  `pass|psw|code|kode|kod|key|lösen|ww|mk|mdp|sandi|šifr|chiave|clave|chave|klucz|klíč|schlüssel|sleutel|nyckel|anahtar|ключ|код|קוד|رمز|باس|พาส|รหัส`,
);
const OF_WIFI = new RegExp(
  String.raw`(?:${OF_ACCOUNT}[ -]?(?:${WIFI_CODES})|(?<![a-z])(?:${WIFI_CODES})[^\s\d:=]{0,4}[ \t](?:[^\s\d:=]{1,6}[ \t]){0,2}(?:[^\0-\x7f]{1,3}-)?${OF_ACCOUNT})[^\s\d:=]{0,4}(?:[ \t](?:${IS_WORDS}|הוא|היא|هو|هي|ε[ίι]ναι))?[ \t]{0,2}[:=–-]?[ \t]${MARKS}(?<value>(?=[^\s\d]{0,40}\d)[^\s"'“”„«»<>()[\]{}/\\,;:=|]{7,62}[^\s"'“”„«»<>()[\]{}/\\,;:=|.])(?=${MARKS}[.,;!)]?(?:\s|$))`,
  "dgiu",
);
/** "Wifi: Barn, code hayloft2020", "ไวไฟร้านชื่อ Barn รหัส …", also on the next line. In capitals alone it saves money. */
const NETWORK_AND_CODE = new RegExp(
  String.raw`(?<!\p{sc=Latin})(?:${WIFI})(?!\p{sc=Latin})(?<between>[^\n.;!?]{1,48}?(?:[ \t(]|\r?\n[^\p{L}\p{N}\n]{0,6}))(?:${anyOf("code|kode|kod|kód|código|codice|код|קוד|الرمز|رمز|الكود|كود|รหัส")})(?:[ \t](?:${IS_WORDS}))?[ \t]{0,2}[:=–-]?[ \t]{1,3}${MARKS}(?<value>\p{L}{5,24}\d{2,6}[!?]?)(?=${MARKS}[ \t]{0,8}(?:[.,;)،]|\r?\n|$|[^\0-\x7f]))`,
  "dgiu",
);
/** "Mật khẩu wifi nhà mình hoasen77", "hasło wifi w domu …": a few words on, only a word with a number counts. */
const FAR_BEHIND = new RegExp(
  String.raw`${OTHER_NAMES}(?=[^\n\d:=|.,;()]{6,120}\d)(?:[ \t][^\s\d:=|.,;()]{1,20}){1,4}[ \t]{1,3}${MARKS}(?<value>\p{L}{4,40}-?\d{2,6}[!?]?|\p{L}{3,12}(?:[-_]\p{L}{3,12}){1,3}\d{1,4}|\p{L}{3,24}\d{1,4}\p{L}{3,24}|(?=[^\s\d]{0,40}\d)[\p{L}\d]{1,20}[!@#$%&*+?](?=[^\s\p{L}]{0,9}\p{L}{2})[\p{L}\d]{2,20}|[a-z]{0,9}\d{1,6}[a-z]{1,9}\d[a-z\d]{2,20})(?=${MARKS}[ \t]{0,8}(?:[.,;!?)]|\r?\n|$|(?:nhé|nha|ạ|ya)(?!\p{L})))`,
  "dgiu",
);
const PLACE = String.raw`(?:(?:do|na|k|от|для|к|od|pro|till|til|för|la|για|ל)[ \t])?`;
/** The same in all other languages: "hasło do wifi: słonecznik", and a line that holds nothing but "wifi şifresi papatya". */
const ELSEWHERE = [
  String.raw`${OTHER_NAMES}(?:[ \t]{0,2}[^\d\n.;:=?!|,]{1,30}?)?[ \t]{0,3}[:=][ \t]{0,3}${MARKS}(?<value>${ANY_WORD})${LINE_END}`,
  String.raw`(?<=^|\n)[ \t]{0,4}${OF_ACCOUNT}[ \t]?(?:の|का[ \t]|ka[ \t])?(?:${OTHER_NAMES}|password)[ \t]{1,2}${MARKS}(?<value>${ANY_WORD})(?:[ \t](?:है|hai))?${LINE_END}`,
  String.raw`(?<=^|\n)[ \t]{0,4}${OTHER_NAMES}[ \t]${PLACE}${OF_ACCOUNT}[ \t]{1,2}${MARKS}(?<value>${ANY_WORD})${LINE_END}`,
].map((source) => new RegExp(source, "dgiu"));
/** What is done to it, in languages that no other list has. */
const VERB =
  /(?:ть|ти|ся|л|ла|ав|me|ma|mek|mak|tum|dum|ić|yć|ać|eć|łem|łam|it|at|ět|el|ar|as|ats)$|^(?:ubah|lupa|ganti|lihat|cara|nedir|ne|kırma|zmiana|změna|byta|glömt|变更|修改|忘记|查看|変更|確認|忘れた|변경|찾기|확인|שכחתי|نسيت|تغيير)/iu;
const HAS_LOGIN = /\S@\S{1,80}$|(?:user(?:name)?|log-?in|benutzer)[ \t:]{1,3}\S{1,80}$/i;
const MOST_WORDS = 3;
/** How far before the name its clause may begin. */
const REACH = 80;

/** Whether what stands in front of the name makes a note of it: nothing, or what the password is for. */
function isNote(text: string, at: number): boolean {
  const line = text
    .slice(Math.max(0, at - REACH), at)
    .replace(/^.*\n/s, "")
    .trimEnd();
  if (HAS_LOGIN.test(line.replace(/[,;:]$/, ""))) return true;
  const clause = line.replace(/^.*[.!?:;,(]/s, "").trim();
  return clause.split(/\s+/).length <= MOST_WORDS && !NO_NOTE.test(clause);
}

export function* findTurnedPasswords(text: string) {
  for (const pattern of [BEFORE_NAME, SET_TO, WAS_SET_TO, SET_AUF, USED_AS])
    for (const { groups = {}, indices } of listMatches(text, pattern))
      for (const kind of ["old", "value"]) {
        const span = indices?.groups?.[kind];
        if (span && !NOBODY.test(groups[kind] ?? "")) yield span;
      }
  for (const pattern of [BEHIND_ADDRESS, BEHIND_WIFI, OF_WIFI, CLAVE, CHANGED_TO, HAS_CHANGED_TO, FAR_BEHIND])
    for (const { groups, indices } of listMatches(text, pattern))
      if (indices?.groups?.value && !isNumbered(groups?.value ?? "")) yield indices.groups.value;
  for (const { groups: { between = "", value = "" } = {}, indices } of listMatches(text, NETWORK_AND_CODE)) {
    const span = indices?.groups?.value;
    if (span && /\p{Ll}/u.test(value) && !isOtherCode(between) && !isNumbered(value)) yield span;
  }
  for (const { groups = {}, indices } of listMatches(text, JUDGED)) {
    const span = indices?.groups?.quoted ?? indices?.groups?.value;
    const value = groups.quoted ?? groups.value ?? "";
    if (span && !isNumbered(value) && isSecretWord(value)) yield span;
  }
  for (const { index, indices, groups } of listMatches(text, FROM_TO)) {
    const { old, value } = indices?.groups ?? {};
    if (STANDARD.test(groups?.old ?? "") && STANDARD.test(groups?.value ?? "")) continue;
    if (old && value && NAMED_BEFORE.test(text.slice(Math.max(0, index - REACH), index))) yield* [old, value];
  }
  for (const [at, pattern] of ELSEWHERE.entries())
    for (const { groups, indices } of listMatches(text, pattern)) {
      const value = groups?.value ?? "";
      const isOther = isRemark(value) || COMPOUND.test(value) || !isSecretWord(value);
      if (indices?.groups?.value && !isOther && (at === 0 || !(VERB.test(value) || DESCRIBES.test(value))))
        yield indices.groups.value;
    }
  const isWord = (value: string) =>
    !COMPOUND.test(value) &&
    !NOBODY.test(value) &&
    !isRemark(value) &&
    isSecretWord(value) &&
    !/^[A-Z]+$/.test(value);
  for (const [pattern, accepts] of [
    [DIRECT, (at: number, value: string) => !DESCRIBES.test(value) && isNote(text, at)],
    [BEHIND_SIGN, () => true],
  ] as const)
    for (const { groups, indices, index } of listMatches(text, pattern)) {
      const span = indices?.groups?.value;
      const value = groups?.value ?? "";
      if (span && isWord(value) && accepts(index, value)) yield span;
    }
}
