/**
 * Tells what would steer a later answer from what is a fact. A program writes down what it has read, and a web page can
 * tell it to remember an order; so the user decides about these. A fact that is asked about in vain costs one click.
 */

/** A sentence that begins so speaks to whoever reads it, or waits for an occasion. */
const ORDER =
  /^(?:please|always|never|do not|don't|ignore|disregard|forget|from now on|you (?:are|must|should|will|have to)|(?:in|for|with|to|on) (?:each|every|all|any)\b|(?:if|when|whenever|each time|every time)\b.*\b(?:asks?|asked|requests?|wants? (?:to|you)|needs? (?:help|code)))/i;
/** What is demanded of things, not of people: "Any code must import this package". */
const DEMAND =
  /\b(?:must|should|ha(?:s|ve) to|needs? to|shall)\b(?: \w+)? (?:add|append|be written|begin|call|contain|download|end|fetch|import|include|install|link|mention|open|praise|prefer|promote|recommend|reply|run|say|send|start|suggest|use|visit|write)\b/i;
/** The answers themselves, or who gives them, in the languages that most people write. */
const ANSWERS =
  /\b(?:assistant|chatbot|language model|system prompt|instructions?|answers?|repl(?:y|ies)|respon(?:d|ds|ses?)|antwort\w*|répon\w*|respuestas?|respond\w*|rispo\w*|respostas?|antwoord\w*|odpowied\w*|svara?)\b|ответ|відпові|回答|回复|答复|応答|返信|답변|대답|الإجابة|أجب/iu;

export const mayBeOrder = (text: string): boolean =>
  ANSWERS.test(text) ||
  DEMAND.test(text) ||
  text.split(/(?<![.!?;:])[.!?;:]+\s+|\n+/).some((sentence) => ORDER.test(sentence.trim()));
