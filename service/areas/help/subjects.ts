/** Words that mean the same in a question about Corvane, and those that say nothing of its subject. */
import { stemmer } from "stemmer";

/**
 * Stemmed like the terms they are compared with, so one form covers its inflections. Pieces such
 * as "didn", "ll" and "ve" are what is left of a word cut at its apostrophe. These words aren't
 * dropped from a question but count 0.1 each, and they come before the actions: "use" is in both
 * lists and counts as a stop word.
 */
const STOP_WORDS = new Set(
  `a about after again all also always am an and any anything are as at be been before but by can cannot could did do does
  doing done each ever every find for from get getting give go goes going got had has have having he help her here his how i if
  in into is isn it its just keep know let like make many may me mean might more most much must my need no not now of off
  on one only or other our out over please possible put really same should so some something
  still such take tell than that the their them then there these they thing things this those to too try under until up
  us use used using very want was way we well went were what when where which while who whom whose why will with
  won work works would yet you your don say said mean next two same once didn doesn isn wasn couldn ll ve ai ais corvane app application`
    .split(/\s+/)
    .map(stemmer),
);

/** What one can do with almost anything, and when: "delete" and "week" say less of the subject than "memory". */
const ACTIONS = new Set(
  "delete disable enable add connect change create open start show choose select save set install read write use start old today week month"
    .split(" ")
    .map(stemmer),
);

/** Each line's first word stands for all of them. */
export const SYNONYMS = `
  delete remove erase wipe clear rid forget
  chat conversation thread discussion talk
  cost price pricing priced expensive cheap cheaper cheapest fee charge pay payment paid payed bill billing invoice subscription money dollar euro cent
  spend spending spent
  hide hidden redact anonymise anonymize mask conceal censor
  phone mobile smartphone iphone android tablet ipad
  computer laptop pc desktop device machine
  picture image photo screenshot
  person people colleague coworker teammate member friend somebody someone wife husband spouse partner
  web internet online website browse
  theme color colour dark appearance
  small tiny little
  shortcut hotkey keyboard
  logout signout
  login signin logon
  mail email
  export download
  data stuff
  macos mac linux
  import migrate migration transfer
  remember memory memories recall fact forgot
  model models llm
  vendor provider company companies
  safe secure safety security protect
  private privacy confidential secret
  answer reply response respond
  question prompt ask
  old earlier previous yesterday past
  disappear gone lost lose missing vanish
  write writing written typed type
  notify notified notification alert warn warning
  document pdf file attachment attach upload
  boss employer manager supervisor chief
child kid son daughter teenager teen boy girl
stolen steal theft thief hacked hack
night sleep
manual instruction
together jointly shared collaborate collaboration
pack package bundle
exceed exceeded
code digit
slow lag laggy slower
schedule automatically automatic regularly
  limit cap budget maximum
  language german french spanish italian
  picture draw
  speak voice dictation microphone dictate
  disable stop
  add connect link
  read see view look
  start begin
  change modify edit replace
  create new
  choose select pick
  sell sold
  buy bought
  speak spoke
`;

/**
 * Words in a line must be parted by exactly one space, since a second one would yield an empty
 * word. Indentation doesn't matter, as each line is trimmed.
 */
const SAME = SYNONYMS.trim()
  .split("\n")
  .map((line) => line.trim().split(" ").map(stemmer));

/**
 * Leads from each further word of a line to its first, both as stems. If a stem stands in two
 * lines, the later line wins.
 */
const SUBJECTS: ReadonlyMap<string, string> = new Map(
  SAME.flatMap(([first = "", ...others]) => others.map((word) => [word, first] as const)),
);

/**
 * Expects what `toSubject` returned, not the bare stem: "remove" is no action by itself, but its
 * subject "delete" is, and so it counts 0.4.
 */
export const isAction = (subject: string): boolean => ACTIONS.has(subject);
/**
 * Expects the stem as it was before `toSubject`.
 */
export const isStopWord = (stem: string): boolean => STOP_WORDS.has(stem);
/**
 * Articles and questions both pass through here, which is why "iphone" in one meets "mobile" in
 * the other at "phone". A stem without synonyms is its own subject. There is one lookup and no
 * chain, so the first word of a line must not stand further back in another.
 */
export const toSubject = (stem: string): string => SUBJECTS.get(stem) ?? stem;
