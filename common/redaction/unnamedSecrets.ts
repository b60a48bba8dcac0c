/** Secrets without a word that names them: links that let in whoever has them, codes in lists, and passwords in commands. */
import { listMatches } from "../listMatches.ts";
import { isSecret } from "./namedSecrets.ts";
import { isOtherThing, isStandIn } from "./separatedSecrets.ts";

type Groups = Record<string, string | undefined>;

function* findValues(
  text: string,
  pattern: RegExp,
  accepts: (value: string, groups: Groups) => boolean = () => true,
) {
  for (const { groups = {}, indices } of listMatches(text, pattern)) {
    const span = indices?.groups?.value;
    if (span && !isStandIn(groups.value ?? "") && accepts(groups.value ?? "", groups)) yield span;
  }
}

/** Unlike a name in code or a page's address, chance mixes letters and digits. */
const isRandom = (value: string) =>
  /^[^\da-z]*(?:\d[^a-z]*[a-z]\D*\d|[a-z]\D*\d[^a-z]*[a-z])/i.test(value) &&
  isSecret(value, "text") &&
  !isOtherThing(value);

const LINKS = [
  /[?&;\s](?:app_?id|sig|(?:x-amz-)?signature|x-amz-(?:credential|security-token)|_?auth|code)=["']?(?<value>[\w%.~+/=-]{16,2000})/dgi,
  /:\/\/(?<value>[\w-]{20,200})@/dg,
  /\/(?:reset|verify|confirm|invite|magic|activate|private)[\w.]{0,30}?(?:-[a-z]{1,20}){0,3}[/-](?<value>\w{20,200})/dgi,
  /\/key\/(?<value>[\w-]{20,200})/dg,
  // Whoever has the link of a letting site's calendar reads it: "…/ical/1234.ics?s=…"
  /ical[\w./-]{0,100}\?[a-z]{1,2}=(?<value>[\w-]{16,200})/dgi,
  /hooks?(?:\.[\w.-]{1,60})?\/(?<value>[^\s"'<>)]{20,300})/dgi,
];

/** `key = "…"`, `"auth": "…"`, OPENWEATHER=…, `new WeatherStation("…")`: such a name says little, so the value has to. */
const LOOSELY_NAMED =
  /(?<![\w-])(?:(?<name>key|salt|_?auth|[A-Z][A-Z0-9]{2,30}(?:_[A-Z0-9]{1,20}){0,4})\\?["']?[ \t]{0,20}(?:[:=]|=>|,)[ \t]{0,20}|(?<call>(?:new )?[A-Z]\w{2,40})\()\\?["'`]?(?<value>[\w+/=-]{20,200})(?![\w+/=.-])/dg;
/** `new Client("https://…", "…")` */
const LATER_ARGUMENT =
  /(?<call>\b[A-Z]\w{2,40})\((?:\s{0,8}\\?["'`][^"'`\n]{0,200}["'`],\s{0,8}){1,3}\\?["'`](?<value>[\w+/=-]{20,200})\\?["'`]/dg;
/** What else is long and random: the state of something, or its number. */
const OTHER_NAME =
  /sha|hash|digest|checksum|commit|rev(?:ision)?|guid|etag|md5|crc|id$|version|build|integrity|public|finger|buffer|bytes|error|tag|image|ref$/i;

/** Of an authenticator, in groups of four, and the codes for the day on which it is lost. */
const GROUPS =
  /\b(?:secret|key|2fa|totp|authenticator)[^\n]{0,30}?[:=\s](?<value>(?:[a-z2-7]{4} ){3,15}[a-z2-7]{4})\b/dgi;
/** As a blog's settings hold what signs its sessions, of all signs there are. */
const DEFINED =
  /\bdefine\(\s{0,8}["']\w{0,40}(?:KEY|SALT|SECRET|TOKEN)["'],\s{0,20}(?<quote>["'])(?<value>(?=[^\n]{0,20}[^\w\s./:-])(?:(?!\k<quote>)[^\n]){16,200})\k<quote>/dg;
/** The secret half of a key in JSON, which its first member tells from a drawing's line. */
const JSON_WEB_KEY = /"kty"[^{}]{1,2000}?"d"\s{0,4}:\s{0,4}"(?<value>[\w-]{20,2000})"/dg;
const CODE_LIST =
  /\b(?:(?:recovery|backup|scratch|one-time|emergency)[ -]codes?|codes? de (?:secours|récupération))[^\n\d]{0,40}[:\s](?<value>(?:[\s,;*•-]{0,6}(?!\d+ (?:seconds|minutes|hours|days|times))[a-z\d]{4,10}(?:[ -][a-z\d]{4,10}){0,3}){2,20})/dgi;

export function* findUnnamedSecrets(text: string) {
  for (const pattern of LINKS) yield* findValues(text, pattern, isRandom);
  yield* findValues(text, LOOSELY_NAMED, (value, { name = "", call = "" }) =>
    /auth/.test(name) ? isSecret(value, "quoted") : !OTHER_NAME.test(name + call) && isRandom(value),
  );
  yield* findValues(
    text,
    LATER_ARGUMENT,
    (value, { call = "" }) => !OTHER_NAME.test(call) && isRandom(value),
  );
  yield* findValues(text, JSON_WEB_KEY);
  yield* findValues(text, DEFINED);
  yield* findValues(text, GROUPS, (value) => /\d/.test(value));
  for (const { groups, indices } of listMatches(text, CODE_LIST)) {
    const [from = 0] = indices?.groups?.value ?? [];
    const codes = [...listMatches(groups?.value ?? "", /[a-z\d]+(?:-[a-z\d]+)*/gi)].filter(
      ([code]) => /\d/.test(code) && code.length >= 4,
    );
    // "Keep your backup codes in the safe until 2027"
    if (codes.length === 1 && /^20\d\d$/.test(codes[0]?.[0] ?? "")) continue;
    for (const { 0: code, index } of codes) yield [from + index, from + index + code.length] as const;
  }
}

const PASSWORDS: readonly RegExp[] = [
  /\b(?:docker|podman|helm|az|oc|heroku|buildah|skopeo|crane) [^\n|;]{0,80}(?:login|--service-principal)[^\n|;]{0,200}?\s-p[ =]?["']?(?<value>[^\s"']{4,200})/dg,
  /\b(?:echo|printf)(?: -n)? ["']?(?<value>[^\s"']{4,200})["']? ?\| ?[^\n|]{0,100}(?:--?password-stdin|sudo -S|passwd|--passphrase-fd)/dg,
  /\b(?:sshpass -p|redis-cli [^\n|;]{0,100}-a) ?["']?(?<value>[^\s"']{4,200})/dg,
  /\bIDENTIFIED (?:WITH \w{1,40} )?BY ["'](?<value>[^"'\n]{3,200})["']/dgi,
  /\b(?:WITH|ENCRYPTED|LOGIN|SET) PASSWORD ["'](?<value>[^"'\n]{3,200})["']/dgi,
  /\blogin \S{1,100}\s{1,20}password (?<value>\S{3,200})/dg,
  /^[ \t+>]{0,12}[\w.*-]{1,100}:(?:\d{2,5}|\*):[\w*-]{1,60}:[\w*-]{1,60}:(?<value>\S{3,200})$/dgm,
  // "VPN: user ada, pass …"
  /\b(?:login|user(?:name)?)[ :=]{1,2}(?!(?:must|can|may|should|shall|will|would|could|might|needs?|has|have|to|with|and|or|who)\b)[^\s,;]{1,64}[,;]? (?:pass(?:word)?|pw) (?!-)(?<value>(?=[^\s,;]{0,64}\d)[^\s,;]{5,64})/dgi,
  // Windows shows the key of a wifi so.
  /(?:key content|schlüsselinhalt|contenu de la clé|contenido de la clave|contenuto chiave)[ \t\xa0]{0,20}:[ \t]{0,4}(?<value>\S{8,63})/dgi,
  // An encrypted disk's recovery key has a form of its own, and so have the passwords that mail services make for programs.
  /(?<![\d-])(?<value>\d{6}(?:-\d{6}){7})(?![\d-])/dg,
  /(?:\bapp[ -]?pass\w{0,6}|mot de passe d['’]application|contraseña de aplicación)[^\n]{0,40}?[\s:="'“„](?<value>(?!must|will|that|this|does|with|from|have|only|also|when|then|they|your|here|once)[a-z]{4}(?:[ \xa0][a-z]{4}){3})(?![a-z]|[ -][a-z])/dgi,
  // As programs in Go name their database: "ada:…@tcp(db:3306)/shop".
  /(?<![^\s"'`=])[\w.-]{1,64}:(?<value>[^\s"'`]{1,200})@(?:tcp|unix)\(/dg,
  // A setting of .NET, whose name and value are attributes.
  /<add [^<>]{0,60}key="[\w.:-]{0,60}passw(?:or)?d"\s{1,20}value="(?<value>[^"<>\n]{3,200})"/dgi,
  /\b(?:requirepass|masterauth) (?<value>\S{4,200})/dg,
  /\bnet use [^\n|]{0,200}? \/user:\S{1,64} ["']?(?<value>(?![*/])[^\s"']{4,200})/dgi,
  /\bnet use [^\n|]{0,200}? ["']?(?<value>(?![*/\\]|\w:)[^\s"']{4,200})["']? \/user:/dgi,
  /--from-literal(?<=\bsecret [^\n|;]{1,300})[= ]["']?[\w.-]{1,60}=["']?(?<value>[^\s"']{4,200})/dg,
  // Switches and routers say before some of them how they are written.
  /^[ \t]{0,8}(?:(?:enable|username \S{1,64}(?: privilege \d{1,2})?|neighbor \S{1,64}) (?:password|secret)|snmp-server community|crypto isakmp key|(?:radius|tacacs)-server (?:host \S{1,64} )?key|pre-shared-key(?: local| remote| ascii-text)?) (?:\d )?(?<value>(?:(?<= \d )|(?=\S{0,200}\d))\S{4,200})/dgm,
  /\b(?:zip|unzip|sqlcmd|bcp) (?:[^\n|;]{0,200}?\s)?-P ?["']?(?<value>[^\s"'-][^\s"']{2,200})/dg,
  /\b(?:7z[arz]?|rar|unrar) [^\n|;]{0,200}?\s-p["']?(?<value>[^\s"']{3,200})/dg,
  /\bmongo(?:sh|dump|restore|export|import)? [^\n|;]{0,200}?\s-p ?["']?(?![\d:]+(?:[\s;&|]|$))(?<value>[^\s"'-][^\s"']{2,200})/dg,
  /\b(?:htpasswd -\w{0,4}b\w{0,4} \S{1,200}|rabbitmqctl (?:add_user|change_password)) \S{1,64} ["']?(?<value>[^\s"']{4,200})/dg,
  /(?<=\s)-(?:store|key|srcstore|deststore)pass ["']?(?<value>[^\s"']{4,200})/dg,
  /\b(?:store|key)Password[ \t]{1,4}["'](?<value>[^\s"']{4,200})["']/dg,
  /^[ \t]{0,20}(?:ENV|setenv|set -\w{1,3}) \w{0,40}PASS(?:WD|WORD)?[ \t]{1,4}["']?(?<value>[^\s"']{4,200})/dgm,
  /\bjdbc:oracle:\w{1,8}:[\w.-]{1,64}\/(?<value>[^\s@"']{3,100})@/dg,
  /ConvertTo-SecureString (?:-String )?["'](?<value>[^"'\n]{3,200})["']/dgi,
  /\b(?:define|const) \w{0,40}PASS(?:WD|WORD)?[ \t]{1,20}["'](?<value>[^"'\n]{4,200})["']/dg,
  /\bpsk=["']?(?<value>[^\s"'$][^\s"']{7,62})/dg,
  /(?:\bauth ?= ?|BasicAuth|Credential|WiFi\.begin)\(\s{0,3}["'][^"'\n]{1,100}["'], ?["'](?<value>[^"'\n]{3,200})["']/dgi,
  /(?:\.login|\.authenticate|getConnection|\.username_pw_set)\(\s{0,8}(?:[^"'\n,()]{1,60},\s{0,8})?["'][^"'\n]{1,100}["'], ?["'](?<value>[^"'\n]{3,200})["']/dgi,
  // The user is a variable.
  /\.(?:login|authenticate|username_pw_set)\(\s{0,8}[\w.]{1,60},\s{0,8}["'](?<value>(?=[^"'\n]{0,200}[\d!#$%^&*?+])[^"'@\n]{3,200})["']/dg,
  // The address of the database and its user stand before it.
  /\b(?:\w{0,8}(?:sql|SQL)[\w.]{0,12}\.connect|client\.connect|getConnection|new PDO|mysqli|mysqli_connect|Sequelize)\(\s{0,8}["'][^"'\n]{1,200}["'],\s{0,8}["'][^"'\n]{0,100}["'],\s{0,8}["'](?<value>[^"'\n]{3,200})["']/dg,
  /\.(?:setPassword|password)\(["'](?<value>[^\s"']{3,200})["']\)/dg,
  /\bbindpw (?<value>\S{4,200})/dg,
  /\b(?:password_hash|Hash::make|bcrypt(?:\.hash(?:Sync)?)?)\(["'](?!(?:password|secret)["'])(?<value>[^\s"']{4,200})["']/dg,
  /\bopenssl [^\n|;]{0,200}?(?:\s-k ["']?|\bpass:)(?<value>[^\s"']{4,200})/dg,
  /\bldap(?:search|modify|add|delete|passwd|whoami) [^\n|;]{0,300}?\s-w ["']?(?<value>[^\s"']{4,200})/dg,
  /\b(?:smbclient|smbmap|rpcclient|net) [^\n|;]{0,200}?\s-U ["']?[^\s%"']{1,60}%(?<value>[^\s"']{4,200})/dg,
  // "db_pw: …": so short a name counts only where a line holds nothing else.
  /^[ \t]{0,40}(?:- )?["']?(?:[\w.-]{0,40}[_.-])?(?:pw|psk)["']?[ \t]{0,4}[:=][ \t]{0,4}["']?(?<value>(?=\S{0,64}\d)(?=\S{0,64}[a-z])[^\s"'$]{6,64})["']?,?[ \t]{0,40}$/dgim,
  /<(?:\w{0,20}[_-])?pass(?:\s[^<>]{1,80})?>(?<value>(?=[^<]{0,200}[\d=+/!@#$%^&*])[^\s<>]{4,200})<\//dgi,
  // What a system keeps of a password can be tried against lists of words.
  /(?<![\w$])(?<value>\$(?:2[abxy]?|1|5|6|7|y|apr1|argon2(?:id?|d)|scrypt|pbkdf2[\w-]{0,10})\$[\w.,=/+$-]{20,200})/dg,
];

export function* findPasswordsInCommands(text: string) {
  for (const pattern of PASSWORDS) yield* findValues(text, pattern);
}
