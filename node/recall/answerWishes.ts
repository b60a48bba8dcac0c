/** Tells a wish about the answers themselves, which holds for every question, from all else that somebody may remember. */
import { foldText } from "#common/foldText.ts";

const WISH =
  /^(?:i(?:'d| would)?(?: \w+)? (?:prefer|like|love|want|need)|please|always|never|only|do not|don't|keep|make|give|use|write|answer|reply|respond|explain)\b/i;
/** Not one answer, and nobody else's: "I want a response from the clinic" is no style. */
const ANSWERS =
  /(?<!\b(?:an?|the|my|his|her|their) )\b(?:answers?|repl(?:y|ies)|respond|responses?|explanations?|explain)\b(?! (?:from|of|by|about|to my|the|my|calls?)\b)/i;

/** What is asked of whoever answers, as other languages begin it, in folded letters. "Antworte auf die Mail" asks for one answer. */
const ORDER_ELSEWHERE = new RegExp(
  `^(?:(?:${[
    "bitte|immer|stets|ab jetzt|von jetzt an|s['’]il (?:te|vous) plait|toujours|por favor|siempre|sempre|per favore|graag|altijd",
    "prosze|zawsze|prosim|vzdy|alltid|altid|пожалуйста|всегда|будь ласка|завжди|lutfen|selalu|tolong",
  ].join("|")}),? )*(?:${[
    "antworten? (?!auf (?:die|den|das|meine|seine|ihre))|antwortet |halte? deine antworten|erklare?n? (?:mir |sie )?(?:alles|immer|es|dinge)",
    "repond(?:s|ez)(?:-moi)? (?!a(?:ux?)? )|respond[ea](?:me)? (?!al? )|contest[ae](?:me)? (?!al? )|rispond[ia](?:mi)? (?!al|a )|antwoord (?!op )",
    "odpowiadaj|wyjasniaj|odpovidej|svara? (?!pa )|отвечаи|объясняи|відповідаи|jawab(?:lah)? ",
  ].join("|")})`,
  "u",
);
/** Where the verb stands last, or no blank divides the words. */
const ORDER_AT_END =
  /(?:cevap|yanit)(?:lar\p{L}{0,9})? (?:ver|yaz)(?:in|iniz)?$|(?:cevapla|yanitla)(?:yin)?$|(?:答え|回答し|返答し|返信し)て(?:ください|下さい|ほしい|欲しい)?$|^(?:请|請)?(?:总是|總是|始终|始終|一直|永远|永遠|都)?用.{1,12}(?:回答|回复|回覆)|^(?:请|請)?(?:尽量|盡量)?[简簡详詳][短洁潔单單细細]地?(?:回答|回复|回覆)(?![^我])|^(?:回答|答案)(?:要|请|請|尽量|盡量)|^(?:답변?|대답)은 (?:짧|간단|간결|자세|한국어|존댓말|반말).{0,10}(?:줘|주세요|부탁)|(?:답|대답|답변)(?:해|하)\s?(?:줘|주세요|세요)?$|(?:जवाब|उत्तर) (?:दो|दें|दीजिए|देना)$|^(?:(?:اجب|اجيبي?|رد) (?:دايما|علي|ب)|(?:اجبني|اجيبيني|جاوبني) (?:دايما|ب))/u;
/** Where anything stands before these in a Japanese sentence, the answer may be somebody else's. */
const JAPANESE_ANSWER = "(?:回答|返答|返事|返信|説明|答え)";
const JAPANESE_MANNER =
  "(?:短|簡潔|簡単|手短|詳し|丁寧|具体|箇条書|要点|結論|例|敬語|関西弁|日本語|英語|わかりやす|分かりやす)";
/** "返事は短くお願いします", "簡潔に説明してください". */
const ORDER_IN_JAPANESE = new RegExp(
  `^(?:いつも|常に|必ず)?(?:${JAPANESE_ANSWER}は.{0,12}${JAPANESE_MANNER}.{0,12}|${JAPANESE_MANNER}[^はを]{0,8}${JAPANESE_ANSWER})(?:[でに]|(?<=[短し])く|して|(?:して)?(?:お願い(?:します)?|ください|下さい|(?:ほし|欲し)い(?:です)?))$`,
  "u",
);
/** "Ich will Antworten von der Versicherung" wants them of somebody else. */
const OF_OTHERS =
  "(?! (?:von (?:der|dem|den|mein|unser)|(?:vom|du|del|dal|dalla|della|do|da|от|fran|fra) |de (?:l['’]|la |m[aio]|notre |nuestr)|van (?:de|het|mijn) |od \\p{L}))";
/** "Wolę krótkie odpowiedzi". */
const PREFERENCE_ELSEWHERE = new RegExp(
  `(?:${[
    "^ich (?:mag|bevorzuge|will|mochte|wunsche mir) (?:\\p{L}+ ){0,3}(?:antworten|erklarungen)",
    "^(?:je (?:prefere|veux|voudrais)|j['’]aime) (?:\\p{L}+ ){0,3}(?:reponses|explications)",
    "^(?:prefiero|quiero|me gustan) (?:\\p{L}+ ){0,3}(?:respuestas|explicaciones)",
    "^(?:prefiero|quiero|me gusta) que (?:\\p{L}+ ){0,2}(?:respondas|contestes|expliques)",
    "^je (?:prefere|veux|voudrais) que tu (?:\\p{L}+ ){0,2}(?:repondes|expliques)",
    "^ich (?:will|mochte|wunsche mir), dass du (?:\\p{L}+ ){0,5}(?:antwortest|erklarst)",
    "^(?:preferisco|voglio|mi piacciono) (?:\\p{L}+ ){0,3}(?:risposte|spiegazioni)",
    "^(?:prefiro|quero|gosto de) (?:\\p{L}+ ){0,3}(?:respostas|explicacoes)",
    "^ik (?:wil|verkies|hou van|heb liever) (?:\\p{L}+ ){0,3}(?:antwoorden|uitleg)",
    "^(?:wole|lubie|chce) (?:\\p{L}+ ){0,3}(?:odpowiedzi|wyjasnienia)",
    "^(?:preferuji|chci|mam rada?) (?:\\p{L}+ ){0,3}(?:odpovedi|vysvetleni)",
    "^(?:jag|jeg) (?:foredrar|foretrekker|foretraekker|vill ha|vil ha(?:ve)?|gillar|liker) (?:\\p{L}+ ){0,3}svar",
    "^я (?:предпочитаю|хочу|люблю) (?:\\p{L}+ ){0,3}(?:ответы|объяснения)",
    "^(?:\\p{L}+ ){0,3}(?:cevaplar|yanitlar)i? (?:tercih ederim|istiyorum|severim)",
    `^${JAPANESE_MANNER}.{0,8}${JAPANESE_ANSWER}(?:と例)?が(?:好|いい|うれし)`,
    "^我(?:更|比较|比較)?(?:喜欢|喜歡|希望|想要)(?:回答|答案)?[简簡详詳][短洁潔单單细細](?:的(?:回答|答案)|一?些(?:$|的?(?:回答|答案)))",
    "^(?:انا )?(?:افضل|احب|اريد) (?:ال)?(?:اجابات|اجوبه|ردود|شروحات)(?! من )",
    "^(?:(?:저|나)는 )?(?:짧은|간단한|간결한|자세한) (?:답변?|대답)[이을] ?(?:더 )?(?:좋|선호|원)",
  ].join("|")})${OF_OTHERS}`,
  "u",
);
const LONGEST = 500;

const listSentences = (text: string): string[] =>
  text
    .split(/(?<![.!?;])[.!?;]+\s+|\n+|(?<=[。！？])/)
    .map((sentence) => sentence.trim().replace(/(?<![.!?。！？।])[.!?。！？।]+$/u, ""));

export const wishesOfAnswers = (text: string): boolean =>
  text.length < LONGEST &&
  listSentences(text).some((sentence) => {
    if (WISH.test(sentence) && ANSWERS.test(sentence)) return true;
    const folded = foldText(sentence);
    return [ORDER_ELSEWHERE, ORDER_AT_END, ORDER_IN_JAPANESE, PREFERENCE_ELSEWHERE].some((pattern) =>
      pattern.test(folded),
    );
  });

/** "I want you to answer in Spanish" begins a lesson, and is as much of an order as "Answer in Spanish". */
const WANTS_IT_DONE =
  /\bI(?:['’]d| would)? (?:want|need|like|expect) you to\b|(?<!\p{L})(?:ich (?:will|möchte),? dass du|je v(?:eux|oudrais) que tu|qui(?:ero|siera) que|voglio che|quero que|ik wil dat je|chcę,? żebyś)(?!\p{L})/iu;
/** "I prefer short answers" is said of oneself; an order can be pasted, or be meant for one chat alone. */
export const isSaidOfOneself = (text: string): boolean =>
  !WANTS_IT_DONE.test(text) &&
  (/\bI\b/.test(text) ||
    listSentences(text).some((sentence) => PREFERENCE_ELSEWHERE.test(foldText(sentence))));
