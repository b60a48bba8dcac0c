/**
 * Passwords that are plain words or numbers: "mon mot de passe est espadon". What else is said of a password in the same
 * place, "oublié" or "trop court", is nearly always one of a few words, so these are listed by language.
 */

import { listMatches } from "../listMatches.ts";
import { isOtherCode } from "./accessCodes.ts";
import { MARKS, OTHER_NAMES } from "./notedPasswords.ts";
import { anyOf, IS_WORDS, PREPOSITIONS, SERVICES } from "./noteWords.ts";

/**
 * One way of stating a password. Every string but the flag is a piece of a regular expression,
 * built into STATEMENTS with the flags i and u: letter case doesn't matter, \p{…} works, and a
 * needless escape is a syntax error thrown as soon as the module loads. A language whose words
 * behave differently from name to name has several entries, as Spanish has for "contraseña" and
 * "clave".
 */
interface Language {
  /**
   * Used twice: in NAME to find where a statement may begin, and in the entry's own pattern, which
   * is tried from that very place. What must stand in front therefore goes into owner as a
   * lookbehind; if it took up characters itself, the pattern could no longer begin at the name.
   */
  readonly name: string;
  /** Where "is" is left out, or the name is part of many sentences: what must stand in front of it. */
  readonly owner?: string;
  /** What leads from it to the word. */
  readonly says: string;
  /** How remarks begin. */
  readonly remarks?: string;
  /** How they end. */
  readonly endings?: string;
  /** Nouns have a capital, and remarks have none: "Froschkönig" ends like "ungültig". */
  readonly hasCapitalNouns?: boolean;
  /**
   * What counts as the value, LETTERS if left out. NO_WORD switches words off, so that the entry
   * finds digits only.
   */
  readonly word?: string;
  /** What may close the sentence behind the word. */
  readonly end?: string;
}

/** "du wifi", "für das WLAN" */
const PURPOSE = String.raw`(?:[ \t][^\d\n.;:=?!|]{1,40}?)?[ \t]`;
/**
 * Combining marks are let in because some scripts, and accents stored apart from their letter,
 * need them. Digits are not, and a word of fewer than five letters is passed over unless an entry
 * brings its own pattern.
 */
const LETTERS = String.raw`[\p{L}\p{M}-]{5,40}`;
/**
 * For Vietnamese, whose own words mostly carry accents that this doesn't match: behind "mật khẩu
 * là", "espadon" counts and "mạnh" fails at its second letter.
 */
const LATIN = "[a-z]{5,40}";
/** Where nothing stands for "is", or behind the value, only digits count. */
const NO_WORD = "(?!)";

/**
 * Beginnings, shared by the entries for "contraseña" and "clave": "segur" covers "seguro" as well
 * as "segura". An addition also rules out each longer word that starts the same way, in both
 * entries.
 */
const SPANISH_REMARKS = `correct|incorrect|débil|fuerte|segur|insegur|larga|corta|secret|nueva|vieja|únic|distint|siempre|mism|buena|obligator|obrigatór|necesari|necessári|requerid|válid|inválid|inváli|difícil|fácil|errónea|errada|igual|simple|simples|complej|complex|demasiad|diferente|sensible|aleatori|aleatóri|idéntic|privad|públic|pública|fraca|forte|curta|longa|sempre|important|segon|personal|pessoal|feble|antiga|antigu|outra|aquela|aquella|incorreta|correta`;

/**
 * These must be the whole word, so they are put among the English endings, behind a lookbehind for
 * the start. Among the remarks, which are compared as beginnings, "good" would also rule out
 * "goodbye"; here "the password is good" is dropped and "the password is goodbye" is found. They
 * are needed because the English entry takes words from four letters on.
 */
const SHORT_REMARKS =
  "same|good|weak|long|easy|hard|safe|lost|gone|here|there|where|dead|fine|okay|true|false|null|none|blank|empty|fixed|saved|cool|free|text|plain|open|very|much|more|also|only|just|like|what|your|mine|ours|theirs|often|still|used|over|done|sent|both|right|short|clear|known|ready|nice|case|best|better|worse|worst|sure|late|below|above|next|then|that|this|them|they|with|from|fair|huge|tiny|dumb|silly|awful|great|first|last|live|back|real|fake|half|full|able|less|part|kept|made|meant|left|held|hash|salt|older|newer|older|about|after|again|ahead|alive|along|alone|aside|away|down|even|ever|far|few|inside|near|once|out|quite|soon|such|thus|too|under|until|upon|when|while|who|why|yet|zero|found|abc|hello";

/** "Das Passwort ist jetzt Schmetterling" */
const NOW = String.raw`(?:(?:now|jetzt|nun|maintenant|désormais|ahora|agora|adesso|nu|teraz|teď|nyt|acum)[ \t])?`;

/**
 * Entries may share a name, as English and Italian do with "password": all of them are tried at
 * each place, and what says "is" tells them apart. Remarks pass through anyOf; the other strings
 * go into the expression as they stand, where a line break or a stray blank would have to be
 * matched in the text. An entry without remarks needs NO_WORD as its word, or hardly anything
 * would hold back ordinary sentences.
 */
const LANGUAGES: readonly Language[] = [
  {
    name: "password|passcode|passphrase",
    says: `(?:['’]s|${PURPOSE}(?:is|was))[ \\t]`,
    word: "[a-z-]{4,40}",
    remarks: `required|correct|incorrect|valid|invalid|secure|always|another|unknown|missing|hidden|broken|stolen|written|longer|shorter|stronger|weaker|unique|simple|complex
      random|similar|different|optional|mandatory|necessary|important|private|public|secret|sensitive|case-sensitive|please|should|cannot|string|number|undefined|default|process
      nothing|something|anything|elsewhere|enough|useless|really|around|currently|insecure|strong|obvious|empty|plain|shared|identical|whatever|terrible|pointless|outdated|essential|personal|wrong|chosen|shown|given|taken|forgotten|unknown|myself|yesterday`,
    endings: `ed|ing|ly|able|ible|less|ful|(?<=^)(?:${SHORT_REMARKS})`,
  },
  {
    name: "(?:passwort|kennwort)",
    says: `${PURPOSE}(?:ist|lautet|war|heißt|heisst)[ \\t]`,
    remarks: `falsch|richtig|korrekt|sicher|unsicher|schwach|stark|gleich|geheim|privat|pflicht|einfach|schwer|schwierig|kompliziert|komplex|egal|bekannt|unbekannt|anders|verschieden|identisch
      optional|immer|nicht|jetzt|schon|wieder|dasselbe|folgend|länger|kürzer|besser|unklar|kaputt|öffentlich|woanders|obligator|leider|etwas|nirgend|zufäll|schlecht|unsinn`,
    endings: String.raw`lich|ig|isch|bar|los|sam|(?<=^(?:ge|ver|ab|be|er|ent|zer|auf|aus|ein|zu|neu|an|nach|über|zurück)\p{Ll}{2,20})(?:t|en)`,
    hasCapitalNouns: true,
  },
  {
    name: "mots? de passe",
    says: `${PURPOSE}(?:est|sont|était)[ \\t]`,
    remarks: `court|compromis|faible|fort|faux|fausse|correct|incorrect|long|simple|complex|secret|unique|invalid|valid|meilleur|différent|ailleurs|toujours|encore|celui|juste|obligatoire|requis|perdu|inconnu|identique|facile|difficile|dedans|désormais|écrit|public|aléatoire|mauvais|erron|privé`,
    endings: "ée?s?|able|ible",
  },
  {
    name: "(?:contrase[nñ]a|contrasenya|senha|palavra-passe)s?",
    says: `${PURPOSE}(?:es|és|é|era)[ \\t]`,
    remarks: SPANISH_REMARKS,
  },
  {
    // It is also any other key, so what it opens must stand behind it.
    name: "clave",
    says: String.raw`[ \t]del?[ \t](?:la[ \t]|mi[ \t]|nuestr[oa][ \t])?(?:wi-?fi|red|router|correo|cuenta|usuario|ordenador|portátil|computadora|móvil|celular|banco|casa)(?:[ \t][^\d\n.;:=?!|]{1,30}?)?[ \t](?:es|era)[ \t]`,
    remarks: SPANISH_REMARKS,
  },
  {
    name: "(?:password|parola d'ordine)",
    says: `${PURPOSE}(?:è|era)[ \\t]`,
    remarks: `scadut|cambiat|sbagliat|errat|corrett|scorrett|salvat|rubat|bloccat|dimenticat|perdut|persa|richiest|necessari|obbligatori|sicur|insicur|debol|forte|lunga|corta|nuova|vecchi|stata|segret|uguale|divers|sempre|valid|invalid|scritt|nascost|memorizzat|modificat|compromess|accettat|rifiutat|protett|criptat|cifrat|quella|questa|sempli|compless|facile|diffici|univoc|unica|casuale|troppo|important|stessa|visibil|personal|privat|pubblic|altrove`,
  },
  {
    name: "wachtwoord(?:en)?",
    says: `${PURPOSE}(?:is|was|luidt)[ \\t]`,
    remarks:
      "juist|onjuist|correct|incorrect|veilig|onveilig|sterk|hetzelfde|nieuw|geheim|nodig|verplicht|vereist|belangrijk|ongeldig|geldig|bekend|onbekend|simpel|makkelijk|moeilijk|uniek|altijd|anders|verschillend|ergens|gelijk|openbaar|willekeurig|kwijt|zwakker|sterker|langer|korter|eenvoudig|complex|persoonlijk|foutief",
    endings: String.raw`(?<=^(?:ge|ver|be|ont|her|op|aan|in|uit|af)\p{Ll}{2,20})(?:d|t|en)`,
  },
  {
    name: "hasł[oa]",
    says: `${PURPOSE}(?:to|brzmi)[ \\t]`,
    remarks: "podstaw|problem|klucz|tajemnic|zawsze|absolut|ważn|koniecz|wymóg|obowiąz",
  },
  {
    name: "hesl[oa]",
    says: `${PURPOSE}(?:je|bylo|zní)[ \\t]`,
    remarks: "špatně|správně|vždy|stejn|jinde|nutnost|povinnost",
    endings: "[éíýoá]",
  },
  {
    name: "(?:l[oö]senord|passord)(?:et)?",
    says: `${PURPOSE}(?:är|er|var)[ \\t]`,
    remarks:
      "alltid|samma|annorlunda|borta|hemlig|viktig|gyldig|ugyldig|riktig|uriktig|nødvendig|påkrevd|obligatorisk|sterkt|annerledes|lenger|kortere|längre|kortare|starkare|glemt",
    endings: "t|et",
  },
  {
    name: "(?:adgangskode|kodeord)(?:n|et)?",
    says: `${PURPOSE}(?:er|var)[ \\t]`,
    remarks:
      "forkert|rigtig|korrekt|sikker|usikker|stærk|samme|hemmelig|vigtig|gyldig|ugyldig|nødvendig|påkrævet|obligatorisk|altid|anderledes|glemt|ændret|udløbet|gemt|skiftet|krævet|længere|kortere|simpel|kendt|ukendt|væk|unik|privat",
  },
  {
    name: "salasana(?:ni|mme)?",
    says: `${PURPOSE}(?:on|oli)[ \\t]`,
    remarks:
      "väär|oike|vahva|heikko|pitk|lyhyt|vanha|tyhjä|huono|helppo|vaikea|sellai|pakko|eri|aina|tärke|hukas|vaaral|turva",
    endings: "nen|nut|nyt|t[tu]u|t[ty]y|ss[aä]|ll[aä]|v[aä]|t[oö]n",
  },
  {
    name: "parola",
    says: `${PURPOSE}(?:este|e|era)[ \\t]`,
    remarks: "obligatorie|tare|mare|aceea|acolo|mereu|acela|identic",
    endings: "ă",
  },
  {
    name: "(?:[şs]ifre|parola)m(?:ız|iz)?",
    says: `(?:[ \\t]{1,3}|[ \\t]?[:=][ \\t]?)`,
    remarks:
      "yanlış|doğru|güçlü|zayıf|neydi|nedir|neden|hatalı|geçersiz|geçerli|güvenli|değişti|çalındı|eskidi|unutuldu|farklı|kayıp|niçin|nasıl|nerede|ayrıca|artık|hâlâ|zaten",
    endings: "[dt][iıuü]|m[iıuü]ş|yor|s[iıuü]z|maz|mez|[ae]r|c[ae]k|değil|nin|nın",
  },
  {
    name: "mật khẩu",
    says: `${PURPOSE}là[ \\t]`,
    word: LATIN,
    remarks: "khong",
  },
  {
    name: "kata sandi",
    says: `${PURPOSE}(?:adalah|ialah)[ \\t]`,
    remarks: "salah|benar|rahasia|wajib|lemah|penting|berbeda|kunci|acak|pribadi|kombinasi",
  },
  {
    name: "парол[ьяі]?",
    says: String.raw`[ \t](?:от|к|для|на|від|до|за)[ \t][^\d\n.,;:=?!—–]{1,30}[ \t]?(?:[–—:-]|е)[ \t]`,
    remarks: "обязател|неверн|верн|слишком|всегда|такой|должен|одинаков|обов|завжди",
    endings: "[иыоі]й|ть?ся",
  },
  {
    owner: String.raw`(?<=(?:мой|моя|наш|мій|моята|нашата|моја|мојот)[ \t])`,
    name: String.raw`(?:парол|лозинк)\p{L}{0,4}`,
    says: String.raw`(?:[ \t]?[–—:-])?[ \t]`,
    remarks:
      "обязател|неверн|верн|слишком|больше|теперь|снова|опять|всегда|такой|слаб|сильн|надёжн|надежн|просрочен|нигде|другой|завжди|знову|забут|змінен|винаги|грешн",
    endings: "лс?я?|л[аи]|[еёаяыі]н[ао]?|[яыи]т|[еиує]ть?с?я?|[ыиоі]й|ють?|ает|но",
  },
  {
    name: "(?:κωδικ|συνθηματικ)[όο]ς?",
    says: `${PURPOSE}ε[ίι]ναι[ \\t]`,
    remarks:
      "λάθος|λανθασμέν|σωστ|ασφαλ|ανασφαλ|αδύναμ|δυνατ|ισχυρ|υποχρεωτικ|απαραίτητ|ίδιο|μυστικ|μικρ|μεγάλ|παλι|κενό|άκυρ|έγκυρ|διαφορετικ|τυχαί|απλός|σύνθετ|εύκολ|δύσκολ|πάντα|μοναδικ|γνωστ|άγνωστ|προσωπικ",
    endings: "μένος|μένο|σιμος",
  },
  {
    name: "(?:ה?סיסמה|ה?סיסמא|סיסמת)",
    says: `${PURPOSE}(?:היא|הוא|הינה)[ \\t]`,
    word: String.raw`\p{L}{4,40}`,
    remarks:
      "שגוי|חובה|נכונה|חלשה|חזקה|ארוכה|קצרה|סודית|אותה|זהה|חדשה|ישנה|תמיד|בטוחה|שונה|אישית|פשוטה|מורכבת|חשובה|נדרשת|תקינה|ריקה|הסיסמ|קשה",
  },
  {
    name: "كلمة (?:ال)?(?:مرور|سر)",
    says: `${PURPOSE}(?:هي|هو)[ \\t]`,
    word: String.raw`[\p{L}\p{M}]{3,40}`,
    remarks:
      "خاط|صحيح|الأساس|الطريق|الوسيل|ضعيف|قوي|سري|نفس|مطلوب|غير|التي|الخط|مهم|آمن|طويل|قصير|مفتاح|أول|دائم|كلمة|جديد|قديم|مختلف|سهل|صعب|ضروري|إلزام|فقط|ذات|هذه|تلك|عشوائ|شخصي|معروف",
  },
  { name: "رمز عبور|گذرواژه|پسورد", says: PURPOSE, word: NO_WORD },
  { name: "jelsz(?:avam|avunk)", says: "[ \\t]", word: NO_WORD },
  // How many it has, which is no part of it: "비밀번호 4자리는 …", "minha senha de 6 dígitos é …"
  { name: String.raw`(?:비밀번호|비번)[ \t]?\d자리`, says: "[는은가]?[ \\t]", word: NO_WORD },
  {
    name: String.raw`(?:senha|contraseña|clave|mot de passe|password|passwort|wachtwoord|hasło|пароль)[ \t](?:de|à|a|di|of|mit|met|z|из)[ \t]\d[ \t]\p{L}{3,9}`,
    says: String.raw`(?:[ \t][^\d\n.;:=?!|]{1,40}?)?[ \t](?:es|é|est|è|is|ist|to|[–—-])[ \t]`,
    word: NO_WORD,
  },
  {
    owner: String.raw`(?<=(?:मेरा|हमारा|मेरे|का)[ \t](?:[^\d\n।.:=]{1,20}[ \t])?)`,
    name: "पासवर्ड",
    says: "[ \\t]",
    word: String.raw`[\p{L}\p{M}]{3,40}`,
    end: "[ \\t](?:है|हैं|हे|था)",
    remarks:
      "गलत|ग़लत|सही|क्या|मजबूत|मज़बूत|कमज़ोर|कमजोर|ज़रूरी|जरूरी|आवश्यक|अनिवार्य|सुरक्षित|असुरक्षित|नया|पुराना|लंबा|लम्बा|छोटा|वही|यही|अलग|खाली|गुप्त|अमान्य|मान्य|याद|कहाँ|कहां|कठिन|आसान|बेकार|ठीक|गोपनीय|एक|नहीं",
  },
  {
    name: "パスワード",
    says: "は",
    word: String.raw`(?:[\p{sc=Hiragana}\p{sc=Katakana}ー]{4,20}?|[a-z]{5,40})`,
    end: "(?:です|だよ|だ。|でした)(?!か)",
    remarks:
      "こちら|これ|それ|どれ|ここ|そこ|いくつ|あり|わか|ばらばら|バラバラ|シンプル|ランダム|オプション|いつも|かなり|とても|すべて|ひとつ|ユニーク|まだ|もう|なし|google|windows|apple",
  },
  {
    owner: String.raw`(?<=(?:我|我们|我們|我家|公司|家里)的?[^\n。，,.]{0,8})`,
    name: "(?:密码|密碼|口令)",
    says: "就?[是为為]",
    word: String.raw`(?:[a-z]{5,40}|[\p{sc=Han}]{3,12})`,
    remarks:
      "什么|什麼|多少|哪|错|錯|对的|對的|正确|正確|安全|随机|隨機|必|不|怎|以前|空的|一样|一樣|一个|一個|这|這|那|弱|强|強|[^\\n]{0,12}的(?![^\\s。，,.!])",
  },
  {
    owner: String.raw`(?<=(?:내|제|우리|저희)[ \t](?:[^\d\n.,:=]{1,12}[ \t])?)`,
    name: "(?:비밀번호|비번|패스워드)",
    says: "[는은가][ \\t]",
    word: String.raw`[\p{L}]{3,20}?`,
    end: "(?:입니다|이에요|예요|이야|야|이다)",
    remarks:
      "필수|안전|같은|동일|무엇|뭐|틀린|틀렸|맞는|약한|강한|비밀|다른|없|간단|복잡|임의|여기|이것|이거|그거|아니|문제|유출",
  },
  {
    name: "รหัสผ่าน",
    says: String.raw`[^\d\n ]{0,24}[ \t]?คือ[ \t]?`,
    word: String.raw`(?:[a-z]{5,40}|[\p{L}\p{M}]{3,20})`,
    remarks: "อะไร|ไม่|ที่|ตัว|สิ่ง|ข้อ|ความ|กุญแจ|ชุด|การ",
  },
];

/**
 * The value must close its clause. In "the password is dragon fruit" neither "dragon" nor a
 * shorter piece of it is followed by a sign, a line end or one of these conjunctions, so nothing
 * is found; "dragon, …" and "dragon and …" both count. A question mark is not among the signs. All
 * but the marks is a lookahead, so the closing sign stays out of the match.
 */
const END = String.raw`${MARKS}(?=[.!,;)。！，]|[ \t]*(?:\r?\n|$)|[ \t](?:and|but|und|aber|et|mais|y|e|ma|en|maar|i|ale|a|och|men|og|ja|și|ve|и|και)[ \t])`;
/** "내 비밀번호는 4719입니다": neither a year nor how many there are. Whose it is doesn't matter then. */
const FEW_DIGITS = String.raw`(?!(?:19|20)\d\d(?!\d))\d{4,8}(?!\d)(?:${END}|(?=[^\0-\x7f])(?![年년位桁文字円元원回次번자])|(?=[ \t](?:है|हैं|था|است)))`;
/**
 * Only the place of a match is used, not which language it was. Nothing is asked of the character
 * in front, so the name is also found inside a compound such as "WLAN-Passwort". Owners are left
 * out here and checked by the statements.
 */
const NAME = new RegExp(LANGUAGES.map(({ name }) => `(?:${name})`).join("|"), "giu");
/**
 * Compiled once and shared by all calls. Each pattern has two branches, of which at most one
 * matches: a word with owner and end, or a few digits with neither. The flag y ties it to the
 * place that NAME found, and d gives the position of the value. Without endings there must be no
 * expression at all: an empty one would match every word and drop it.
 */
const STATEMENTS = LANGUAGES.map(
  ({
    owner = "",
    name,
    says,
    remarks = NO_WORD,
    endings,
    hasCapitalNouns = false,
    word = LETTERS,
    end = "",
  }) => ({
    pattern: new RegExp(
      `(?:${owner}(?:${name})${says}${NOW}${MARKS}(?<word>${word})${end}${END}|(?:${name})${says}${NOW}${MARKS}(?<digits>${FEW_DIGITS}))`,
      "diuy",
    ),
    remark: new RegExp(`^(?:${anyOf(remarks)})`, "iu"),
    ending: endings ? new RegExp(`(?:${endings})$`, "iu") : undefined,
    hasCapitalNouns,
  }),
);

/**
 * Yields the position of the value alone, without the name in front of it. A word has to pass the
 * remarks and endings of its language; digits have only isOtherCode to pass.
 */
function* findStatedWords(text: string) {
  // A text in which NAME finds nothing costs this one search and runs none of the statements.
  for (const { index } of listMatches(text, NAME))
    for (const { pattern, remark, ending, hasCapitalNouns } of STATEMENTS) {
      // A sticky expression starts at lastIndex, and exec moves it: behind a match, or back to 0
      // after a failure. It has to be set anew each time, directly before exec. As no yield comes
      // between the two, generators that run by turns can share the patterns.
      pattern.lastIndex = index;
      // Most statements fail at a given place, and exec then returns null. The defaults turn that
      // into an empty word and no indices, so both checks below simply find nothing.
      const { groups: { word = "" } = {}, indices } = pattern.exec(text) ?? {};
      const digits = indices?.groups?.digits;
      // isOtherCode is given only what leads up to the value: for "Passwort ist 4719" that is
      // "Passwort ist ", without the digits.
      if (digits && !isOtherCode(text.slice(index, digits[0]))) yield digits;
      const span = indices?.groups?.word;
      // A capital must be followed by a small letter. "UNGÜLTIG", written in capitals throughout,
      // is no noun by this test and is still dropped for its ending.
      const isNoun = hasCapitalNouns && /^\p{Lu}\p{Ll}/u.test(word);
      // A noun is excused from the endings, not from the remarks: "Falsch" is dropped even with
      // its capital. "gespeichert" goes because it starts with "ge" and ends in "t", while
      // "Schmetterling" meets no remark and is yielded.
      if (span && !remark.test(word) && (isNoun || !ending?.test(word))) yield span;
    }
}

/** "is" or a sign, and before it perhaps what the password is for. */
const SAID = String.raw`(?:[ \t](?:(?:${PREPOSITIONS}|от|для|к|від|до|για|του|της|של)[ \t]|[^\0-\x7f]{1,4}-)[^\d\n:=|.;?!]{1,40}?)?(?:[ \t]{1,3}(?:${IS_WORDS})[ \t:]{1,3}|[ \t]{0,3}[:=][ \t]{0,3})`;
/** "Passwort: 739204", "パスワードは739204です"; and a word that ends its line: "пароль: рыбамеч". */
const PLAIN = new RegExp(
  String.raw`${OTHER_NAMES}(?:(?:${SAID}|[ \t]{0,3})(?:\r?\n[ \t]{0,3}(?=\d{8}|(?<=:[ \t]{0,3}\r?\n[ \t]{0,3})\d{5,7}[ \t]{0,8}(?:\r?\n|$)))?${MARKS}(?<digits>\d{4}(?:[ -]\d{4}){2,7}|\d{5,64})(?![A-Za-z\d]|[.,:/-]\d|[ \t]?(?:[年년]|сек|симв|знак|дн))|[ \t]{0,3}[:=][ \t]{0,3}${MARKS}(?<word>[\p{L}\p{M}-]{5,64})${MARKS}[ \t]*(?:\r?\n|$))`,
  "dgiu",
);
/** "The password for the printer is 48213377", "**Passwort:** 258014", "пароль wifi – 258014" */
const LONG_NUMBER = new RegExp(
  String.raw`(?:(?<![\w.-])(?:(?:wi-?fi|wlan)[ -]?)?(?:pass(?:word|code)|pwd?|psw)${MARKS}|${OTHER_NAMES})(?:[ \t](?:${SERVICES}))?(?:${SAID}|(?:[ \t][^\s\d:=|.;?!,]{1,16}){0,4}(?:[ \t](?:${IS_WORDS}|ε[ίι]ναι|היא|הוא|هي|هو|ј?е)[ \t]|คือ[ \t]?)|[ \t]{0,3}(?:->|[→–—]|-(?=[ \t]))[ \t]{0,3}|[ \t]{1,3}|[ \t]{0,3}:[ \t]{0,3}\r?\n[ \t]{0,3})${MARKS}[ \t]?${MARKS}(?<value>\d{6,64}|(?<=(?:[ \t]?[:=]|[ \t](?:${IS_WORDS}))[^\n\d]{0,6})(?!(?:19|20)\d\d(?!\d))\d{4,5})(?=${MARKS}[ \t]{0,4}(?:[.,;!?)](?!\d)|\r?\n|$|[ \t](?:and|but|hai|und|aber|doesn['’]t)(?![a-z])))`,
  "dgiu",
);
/** "Passwörter pro Tag: 2580", and in Italian just words: "Numero di parole: 1250" */
const PLURAL = /^(?:\p{L}{0,20}(?:wörter|woorden)|parole|mots|passwords|contraseñas|senhas)(?!\p{L})/iu;
/** What a form says of a password in the same place. */
const REMARK = new RegExp(
  `^(?:${anyOf(`falsch|vergessen|erforderlich|ungültig|unbekannt|geändert|pflicht|oubli|requis|obligat|incorrec|invalid|modifi|inconnu|olvid|requerid|cambiad
  dimentic|richiest|errat|sbagliat|esquec|necessári|vergeten|verplicht|onjuist|wymagan|błędn|zapomn|nesprávn|glömt|krävs|gerekli|zorunlu|yanlış|unut|hatalı|υποχρεωτικ|λάθος
  обязательн|неверн|забыт|измен|невірн|обов|مطلوب|خاطئ|غير|منسي|חובה|שגוי|נשכח|आवश्यक|गलत|ग़लत|भूल|必須|必填|错误|錯誤|忘|请|請|未|入力|不正|필수|오류|잘못|입력|จำเป็น|ไม่|ลืม`)})`,
  "iu",
);

/**
 * Compares beginnings only, and knows few English words: "invalid" is a remark, "required" is
 * none. The expression has no g flag, so test keeps no position between calls.
 */
export const isRemark = (word: string): boolean => REMARK.test(word);

/** Digits or letters alone, as English passwords are found behind "password is". */
export function* findPlainPasswords(text: string) {
  // A number counts with five digits or more, or as three to eight groups of four. A word needs a
  // colon or an equals sign in front and must be the last thing on its line.
  for (const { groups = {}, indices } of listMatches(text, PLAIN)) {
    // The match itself starts at the name and, for a word, takes in the line break, so the
    // position of the group is used instead.
    const span = indices?.groups?.digits ?? indices?.groups?.word;
    // Digits leave the word unset and are tested as an empty string; only words can be dropped
    // here.
    if (span && !REMARK.test(groups.word ?? "")) yield span;
  }
  // This search also takes four or five digits if a sign or a word for "is" stands shortly before
  // them and four of them don't look like a year. It can find a number that PLAIN has already
  // yielded, so the same position may come twice.
  for (const { 0: found, groups, indices } of listMatches(text, LONG_NUMBER)) {
    // "Passwörter pro Tag: 2580" has four digits and starts with a plural, so it is a count. From
    // six digits on, a number is kept even behind a plural.
    const isCount = (groups?.value ?? "").length < 6 && PLURAL.test(found);
    if (indices?.groups?.value && !isCount) yield indices.groups.value;
  }
  // Comes last and starts again from the top of the text, so what this generator yields is not in
  // order of position.
  yield* findStatedWords(text);
}

/** "correct horse battery staple": no sentence does without these for so long. */
const PHRASE_WORD =
  "(?!(?:the|your|that|what|which|and|for|not|with|from|this|these|you|has|have|had|was|were|are|can|must|should|will|before|after|every|each|when|once|while|also|only|then|never|always|too|may|but|its|all|any|use|used|into|than|more|required|needed|stored|please|bitte|passwort|kennwort)(?![a-z]))[a-z]{3,10}";
/**
 * Three to nine words with a blank or hyphen behind each, and one more: four to ten in all, each
 * of three to ten letters. "correct horse battery staple" just reaches four. "password is shared
 * with our team" stops at "with". Eleven words don't match either, since the phrase must be
 * followed by a sign or the line end.
 */
const PASSPHRASE = new RegExp(
  String.raw`(?:pass ?phrase|password)(?:[ \t]is[ \t]|[ \t]?[:=][ \t]?)${MARKS}(?<phrase>(?:${PHRASE_WORD}[ -]){3,9}${PHRASE_WORD})${MARKS}(?=[.!,;)]|[ \t]*(?:\r?\n|$))`,
  "dgiu",
);

/**
 * Yields the phrase as one piece, blanks included. No remarks are checked, which matters:
 * "correct" is one of them in the English entry, and would rule out a phrase that begins with it.
 */
export function* findPassphrases(text: string) {
  for (const { indices } of listMatches(text, PASSPHRASE))
    if (indices?.groups?.phrase) yield indices.groups.phrase;
}
