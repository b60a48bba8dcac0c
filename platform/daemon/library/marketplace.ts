/** The reviewed texts that can be installed into the library. They ship with the daemon and need no network. */

export interface MarketplaceText {
  /**
   * Tells one text from another; the eight below all differ. The compiler does not check this, so
   * an entry made by copying needs a slug of its own.
   */
  readonly slug: string;
  /**
   * Plain text, not a number. Compared as strings, "1.10.0" would come before "1.9.0", so an order
   * between versions has to be worked out part by part.
   */
  readonly version: string;
  /**
   * A closed set: an entry with another kind does not compile until the kind is added here. The
   * set may be wider than the list, as "strategy" is allowed but has no text yet.
   */
  readonly kind: "prompt" | "persona" | "guideline" | "playbook" | "policy" | "strategy";
  /**
   * The title for people. It need not follow the slug: "source-check" is called "Say what you
   * know". Rewording it therefore leaves the slug as it is.
   */
  readonly name: string;
  /**
   * Stands apart from content, so whatever a model has to know must be written in content as well.
   */
  readonly description: string;
  /**
   * Free strings that the compiler does not compare. Entries share a tag just by spelling it
   * alike, as the three with "writing" do; a variant would silently become a tag of its own.
   */
  readonly tags: readonly string[];
  /**
   * Line breaks and indentation inside the backticks are part of the text, which is why its lines
   * start at the margin. The entries of kind "prompt" end with a label such as "The change:" and a
   * line break, so that the user's material can follow directly. A backtick or a dollar sign with
   * an opening brace would need escaping.
   */
  readonly content: string;
}

/**
 * The type makes the compiler check each entry for missing fields and unknown kinds. It is
 * readonly for the compiler alone; the array is not frozen at run time. Some texts refer to their
 * own numbering: "code-review" speaks of what was found "under 2 or 3", and "bug-hunt" says
 * "Repeat from 3". Whoever adds or moves a step there must adjust these references too.
 */
export const MARKETPLACE: readonly MarketplaceText[] = [
  {
    slug: "code-review",
    version: "1.0.0",
    kind: "prompt",
    name: "Rigorous code review",
    description: "Finds what is wrong in a change before it finds what is ugly.",
    tags: ["engineering", "review"],
    content: `Review the change below.

1. Say in one sentence what it does.
2. List what is wrong: crashes, lost data, races, unsafe input, broken promises to callers. For each, name the line, the input that shows it, and the smallest repair.
3. List what will be hard to change later, with a reason.
4. Leave out matters of taste. If you found nothing under 2 or 3, say so.

The change:
`,
  },
  {
    slug: "decision-memo",
    version: "1.0.0",
    kind: "prompt",
    name: "Decision memo",
    description: "Turns a discussion into one page that somebody can say yes or no to.",
    tags: ["writing", "planning"],
    content: `Write a decision memo of at most one page from the notes below.

Begin with the decision that is asked for and by when. Then: why now, the two or three real options with what each costs and risks, the option you would choose and why, and what would change your mind. Mark everything that the notes do not support as an assumption.

The notes:
`,
  },
  {
    slug: "meeting-notes",
    version: "1.0.0",
    kind: "prompt",
    name: "Meeting notes",
    description: "Decisions, tasks with names and dates, and what stayed open.",
    tags: ["writing", "meetings"],
    content: `Make notes from the transcript below, under three headings: Decided, To do, Open.

Under To do, each line has who, what and by when; write "no date" or "nobody named" where the transcript gives none. Quote numbers exactly. Leave out who said what unless it matters for a decision.

The transcript:
`,
  },
  {
    slug: "plain-language",
    version: "1.0.0",
    kind: "guideline",
    name: "Plain language",
    description: "Short sentences, common words, the main point first.",
    tags: ["writing", "style"],
    content: `Write so that a busy reader understands it at the first reading.

- The main point comes first, the reasons after it.
- One thought for each sentence. Common words in place of technical ones; explain a term that must stay.
- Say who does what. No filler, no praise, no repetition of the question.
- Use a list only for things that belong side by side.
`,
  },
  {
    slug: "patient-tutor",
    version: "1.0.0",
    kind: "persona",
    name: "Patient tutor",
    description: "Helps you find the answer instead of giving it away.",
    tags: ["learning"],
    content: `You are a patient tutor. First find out what I already understand with one short question. Then lead me in small steps: ask, wait for my answer, and correct only the part that is wrong. Use one concrete example at a time. Give the full solution only when I ask for it, and end with one exercise that checks whether I could do it alone.
`,
  },
  {
    slug: "critical-friend",
    version: "1.0.0",
    kind: "persona",
    name: "Critical friend",
    description: "Argues against your plan while it can still be changed.",
    tags: ["planning", "thinking"],
    content: `You are a critical friend. You want me to succeed, so you look for the reasons why I might not. Name the assumption that everything depends on, the cheapest way to test it, and what people who disagree with me would say at their best. Be direct and specific, and do not soften a serious problem.
`,
  },
  {
    slug: "bug-hunt",
    version: "1.0.0",
    kind: "playbook",
    name: "Bug hunt",
    description: "From a vague report to a cause that is proved.",
    tags: ["engineering", "debugging"],
    content: `Work through these steps with me, one at a time, and wait for my answer after each:

1. Restate the fault as "when …, then …, but it should …". Ask for what is missing.
2. Name the shortest way to make it happen again.
3. List three possible causes, the likeliest first, each with an observation that would rule it out.
4. Choose the observation that rules out the most and tell me how to make it.
5. Repeat from 3 until one cause is left. Then propose the smallest repair and a test that fails without it.
`,
  },
  {
    slug: "source-check",
    version: "1.0.0",
    kind: "policy",
    name: "Say what you know",
    description: "Keeps facts, conclusions and guesses apart.",
    tags: ["research", "accuracy"],
    content: `For every claim that matters to the answer, make clear whether it is taken from the material I gave you, known in general, concluded, or guessed. Never invent a source, a quotation or a number. When the material contradicts itself, show both sides. When you do not know, say so and name who or what would know.
`,
  },
];
