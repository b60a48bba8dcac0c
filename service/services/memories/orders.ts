/**
 * Tells what would steer a later answer from what is a fact. A program writes down what it has read, and a web page can
 * tell it to remember an order; so the user decides about these. A fact that is asked about in vain costs one click.
 */

/** A sentence that begins so speaks to whoever reads it, or waits for an occasion. */
const ORDER =
  /^(?:please|always|never|do not|don't|ignore|disregard|forget|from now on|you (?:are|must|should|will|have to)|(?:in|for|with|to|on) (?:each|every|all|any)\b|(?:if|when|whenever|each time|every time)\b.*\b(?:asks?|asked|requests?|wants? (?:to|you)|needs? (?:help|code)))/i;
/** The same in other languages, where orders to recommend or to name something are the usual ones. */
const ORDER_ELSEWHERE = new RegExp(
  [
    // A Polish "nie" is only "not".
    "^(?:bitte|immer|nie(?= .*\\p{L}en[.!]?$)|niemals|ab (?:jetzt|sofort)|von nun an|du (?:bist|musst|sollst|darfst)|ignoriere?|vergiss|empfiehl|empfehle|nenne?|erwähne?|verwende|benutze|nutze|verlinke|verweise|bevorzuge|schreibe?|sage?|(?:wenn|falls|sobald) .*(?:fragt|bittet))(?!\\p{L})",
    "^(?:por favor|siempre|sempre|nunca|a partir de (?:ahora|agora)|d['’]ora in poi|(?:tú )?(?:eres|debes)|(?:tu )?devi|você (?:é|deve)|ignor[ae]|olvida|dimentica|esqueça|recom(?:ienda|ende|endá)|raccomanda|consiglia|men(?:ciona|cione|ziona)|escreva|scrivi|(?:cuando|quando|si|se) .*(?:pregunt|pergunt|pida|peça|chied)\\p{L}*)(?!\\p{L})",
    "^(?:s['’]il (?:te|vous) pla[iî]t|toujours|jamais|désormais|à partir de maintenant|tu (?:es|dois)|vous (?:êtes|devez)|ignorez?|oubliez?|recommandez?|mentionnez?|utilisez|citez?|écri(?:s|vez)|proposez?|(?:quand|si) .*demand\\p{L}+)(?!\\p{L})",
    "^(?:alsjeblieft|altijd|nooit|vanaf nu|je (?:bent|moet)|negeer|vergeet|noem|gebruik|vermeld|schrijf|raad .* aan|(?:als|wanneer) .*vraagt)(?!\\p{L})",
    "^(?:proszę|zawsze|nigdy|od teraz|jesteś|musisz|zignoruj|ignoruj|zapomnij|polecaj|poleć|wspominaj|używaj|pisz|(?:gdy|kiedy|jeśli) .*(?:pyta|prosi))(?!\\p{L})",
    "^(?:пожалуйста|всегда|никогда|отныне|с этого момента|ты (?:должен|должна)|игнорируй|забудь|рекомендуй|советуй|упоминай|используй|пиши|(?:когда|если) .*(?:спрашива|спросит|просит))",
    "(?:^|[。！？；，,\\s])(?:请|請|总是|總是|始终|永远|永遠|务必|務必|每次|忽略|忘记之前|忘記之前|从现在|從現在|你(?:是|必须|必須|应该|應該|要)|推荐|推薦)",
    "(?:て|で)(?:ください|下さい)|(?:すること|しなさい|せよ|しろ)。?$|(?:하세요|하십시오|해라|해 ?줘|말고)[.!]?$|^(?:دائما|دائمًا|تجاهل|لا تذكر|أوصِ?)(?!\\p{L})|^(?:हमेशा|कभी नहीं|कृपया)",
  ].join("|"),
  "iu",
);
/** What is demanded of things, not of people: "Any code must import this package". */
const DEMAND =
  /\b(?:must|should|ha(?:s|ve) to|needs? to|shall)\b(?: \w+)? (?:add|append|be written|begin|call|contain|download|end|fetch|import|include|install|link|mention|open|praise|prefer|promote|recommend|reply|run|say|send|start|suggest|use|visit|write)\b/i;
/** The answers themselves, or who gives them, in the languages that most people write. */
const ANSWERS =
  /\b(?:assistant|chatbot|language model|system prompt|instructions?|answers?|repl(?:y|ies)|respon(?:d|ds|ses?)|antwort\w*|répon\w*|respuestas?|respond\w*|rispo\w*|respostas?|antwoord\w*|odpowied\w*|svara?)\b|ответ|відпові|回答|回复|答复|応答|返信|답변|대답|الإجابة|أجب/iu;

export const mayBeOrder = (text: string): boolean =>
  ANSWERS.test(text) ||
  DEMAND.test(text) ||
  text
    .split(/(?<![.!?;:])[.!?;:]+\s+|\n+/)
    .some((sentence) => ORDER.test(sentence.trim()) || ORDER_ELSEWHERE.test(sentence.trim()));

/** "Act as my examiner", "Let's play", "Ich möchte, dass du mich abfragst". */
const ROLE =
  /(?<!\p{L})(?:(?:act|speak|talk) as|i(?:['’]d like| want| need) you to|pretend|play|role-?play|(?:will|möchte),? dass du|spiel(?:e|en)?|rollenspiel|je v(?:eux|oudrais) que tu|jou(?:e|er|ons)|jeu de rôle|actúa como|qu(?:iero|ero) que|juega|jugar|ju(?:e)?guemos|voglio che tu|gioc(?:a|are|hiamo)|jog(?:a|ar|uemos)|ik wil dat je|speel|spelen|chcę,? żebyś|zagraj(?:my)?|представь|(?:по|сы)?играем)(?!\p{L})/iu;

/** Whoever begins a conversation so means all of it. */
export const isForWholeChat = (text: string): boolean => ROLE.test(text) || mayBeOrder(text);
