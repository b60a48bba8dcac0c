/** The keyword families of the prompt classifier. Each takes linear time, whatever is pasted into a prompt. */

export interface Pattern {
  /**
   * A RegExp has this method already, so plain expressions and composed objects can stand side by
   * side. An expression here must not carry the `g` or `y` flag: it would remember where it
   * stopped, and the answer would depend on the call before.
   */
  test(text: string): boolean;
}

/**
 * The same four characters at which `.` stops, so a line here is just what `.*` could have
 * crossed.
 */
const LINE_BREAK = /[\n\r\u2028\u2029]/;

/** Any of the phrases as whole words, in any letter case. */
const words = (phrases: string): Pattern => new RegExp(`\\b(?:${phrases})\\b`, "i");

/**
 * Tried in the order given, up to the first that matches. An empty list matches nothing.
 */
const anyOf = (...patterns: Pattern[]): Pattern => ({
  test: (text) => patterns.some((pattern) => pattern.test(text)),
});

/** Matches as `\bfirst.*later\b` does. That expression would scan the line again for every `first` in it. */
function onOneLine(first: string, later: string): Pattern {
  // No word boundary follows, so "auth" also finds the start of "authentication".
  const head = new RegExp(`\\b${first}`, "i");
  // The group makes the boundary hold for each alternative in `later`. None stands in front, so
  // "security" is also found at the end of "cybersecurity", but "flaw" not in "flaws".
  const tail = new RegExp(`(?:${later})\\b`, "i");
  return {
    // A text without `first` is turned down before it is split into lines.
    test: (text) =>
      head.test(text) &&
      text.split(LINE_BREAK).some((line) => {
        // The first occurrence in a line is enough: whatever follows a second one follows the
        // first as well. So each line is searched once for either part.
        const found = head.exec(line);
        // In "check the auth flaw" the head is found at 10 and is 4 long, so the tail is sought in
        // " flaw", from 14 on.
        return found !== null && tail.test(line.slice(found.index + found[0].length));
      }),
  };
}

/**
 * Only a closed block counts. The opening takes nothing but letters between its backticks and the
 * line feed.
 */
const codeFence: Pattern = {
  test(text) {
    const opening = /```[A-Za-z]*\n/.exec(text);
    // The search starts behind the opening's own line feed, so a closing fence needs another one:
    // "```ts\nx\n```" matches, "```\n```" does not.
    return opening !== null && text.includes("\n```", opening.index + opening[0].length);
  },
};

/**
 * The families overlap, and a text may match several: "brainstorm" is in both `brainstorm` and
 * `creative`, so a caller has to decide which one wins. `greeting` is tied to both ends: "thanks!"
 * matches, "thanks, now fix it" does not. `codeWords` alone minds the letter case among the word
 * lists, so "Import" at the start of a sentence is no code. `satisfies` checks each value and
 * still keeps the exact keys for the type.
 */
export const CLASSIFIER_PATTERNS = {
  greeting: /^(?:hi|hey|hello|yo|sup|thanks|thank you|ok|okay|cool|nice|lol|haha|what's up)[\s!?.]*$/i,
  sensitive: words("don't share|confidential|private|off the record|keep this between us|sensitive"),
  vision: words("image|picture|photo|diagram|screenshot|chart|visual"),
  audio: words("transcribe|audio|podcast|speech"),
  translation: /\btranslate\s+(?:this|the following|into|to)\s/i,
  math: words(
    "integral|derivative|matrix|eigen|theorem|proof|prove|solve|equation|polynomial|differential|[∫∂∑∏√≤≥∞]",
  ),
  security: anyOf(
    words("security review|vulnerability|CVE|penetration|OWASP|is this safe|injection|XSS"),
    onOneLine("auth", "flaw"),
    onOneLine("review", "security"),
  ),
  tests: words("write test|unit test|add tests|test coverage|jest|pytest|spec for|test suite"),
  optimization: words(
    "optimize|make (?:it |this |the )?(?:code |function |query |algorithm )?faster|improve performance|reduce latency|memory usage|profil\\w*",
  ),
  codeFence,
  codeWords:
    /\b(?:function|class|const|let|var|def|import|return|async|await|null|undefined|=>|console\.log|print\(|fn |impl |struct|module|package|crate)\b/,
  debugging: words(
    "error|exception|stack trace|traceback|bug|fix this|why (?:doesn't|does not|isn't)|not working|crash(?:es)?",
  ),
  review: words("review"),
  explain: words("explain"),
  data: words(
    "analyze this data|this CSV|this spreadsheet|parse this table|trend|correlation|dataset|dataframe|pandas|SQL query|aggregate",
  ),
  document: words(
    "write an email|draft a|compose a|write a (?:report|proposal|memo|README)|write documentation",
  ),
  brainstorm: words("brainstorm|give me ideas|alternatives to|options for|what if we|ideate"),
  creative: words(
    "write (?:an? )?(?:poem|story|song|essay|blog|haiku|tweet|post|letter)|draft|brainstorm|rewrite|reword|paraphrase|make (?:it|this) more|improve the wording",
  ),
  decision: anyOf(
    words("should I|help me decide|what would you recommend|pros and cons|trade.?offs|which is better"),
    onOneLine("compare", "options"),
  ),
  planning: anyOf(
    words(
      "create a plan|roadmap|project plan|task list|milestones?|sprint|how do I approach|step by step plan",
    ),
    onOneLine("break", "into steps"),
  ),
  learning: anyOf(
    words("teach me|I'm learning|ELI5|explain like|help me understand|I don't understand"),
    onOneLine("explain", "beginner"),
    onOneLine("what is", "simple"),
  ),
  summary: words("summarize|tl;?dr|summary of|key points of|analyze this (?:document|pdf|article|paper)"),
  tools: words("fetch|call|api|endpoint|run this|execute|search for|look up"),
  research: words(
    "research|what are the latest|overview of|explain the history of|what do we know about|deep dive into",
  ),
  highStakes: words(
    "legal|lawsuit|medical|diagnos\\w*|prescription|surgery|financ\\w*|investment|tax|contract|compliance|regulation|security|architecture|audit|production|live system|breach",
  ),
  careful: words("important|critical|urgent|careful|double[ -]?check|verify|make sure|be thorough"),
  compareGraph: words("compare|which is better|vs|versus|difference between|contrast these|side.?by.?side"),
  debateGraph: words("debate|both sides|argue (?:for|against)|devil'?s advocate|steelman|play devil"),
  pipelineGraph: anyOf(
    words("multi.?step"),
    onOneLine("research", "and (?:write|draft|report)"),
    onOneLine("comprehensive", "report"),
    onOneLine("deep", "research"),
    onOneLine("investigate", "thoroughly"),
  ),
  codeReviewGraph: words(
    "review this code|code review|find (?:bugs|issues|problems) in|check (?:my|this) code|audit (?:this|the) code",
  ),
} satisfies Record<string, Pattern>;
