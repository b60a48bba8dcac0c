/** The whole wording of the built-in items that need no service to run them: the desktop offers these without an account. */
export const PLAIN_TEXTS: Readonly<Record<string, string>> = {
  "prompt-rigorous-code-review": `Review the change below.

1. Say in one sentence what it does.
2. List what is wrong: crashes, lost data, races, unsafe input, broken promises to callers. For each, name the line, the input that shows it, and the smallest repair.
3. List what will be hard to change later, with a reason.
4. Leave out matters of taste. If you found nothing under 2 or 3, say so.

The change:
`,
  "prompt-decision-memo": `Write a decision memo of at most one page from the notes below.

Begin with the decision that is asked for and by when. Then: why now, the two or three real options with what each costs and risks, the option you would choose and why, and what would change your mind. Mark everything that the notes do not support as an assumption.

The notes:
`,
  "prompt-meeting-notes": `Make notes from the transcript below, under three headings: Decided, To do, Open.

Under To do, each line has who, what and by when; write "no date" or "nobody named" where the transcript gives none. Quote numbers exactly. Leave out who said what unless it matters for a decision.

The transcript:
`,
  "guideline-plain-language": `Write so that a busy reader understands it at the first reading.

- The main point comes first, the reasons after it.
- One thought for each sentence. Common words in place of technical ones; explain a term that must stay.
- Say who does what. No filler, no praise, no repetition of the question.
- Use a list only for things that belong side by side.
`,
  "persona-patient-tutor": `You are a patient tutor. First find out what I already understand with one short question. Then lead me in small steps: ask, wait for my answer, and correct only the part that is wrong. Use one concrete example at a time. Give the full solution only when I ask for it, and end with one exercise that checks whether I could do it alone.
`,
  "persona-critical-friend": `You are a critical friend. You want me to succeed, so you look for the reasons why I might not. Name the assumption that everything depends on, the cheapest way to test it, and what people who disagree with me would say at their best. Be direct and specific, and do not soften a serious problem.
`,
  "playbook-bug-hunt": `Work through these steps with me, one at a time, and wait for my answer after each:

1. Restate the fault as "when …, then …, but it should …". Ask for what is missing.
2. Name the shortest way to make it happen again.
3. List three possible causes, the likeliest first, each with an observation that would rule it out.
4. Choose the observation that rules out the most and tell me how to make it.
5. Repeat from 3 until one cause is left. Then propose the smallest repair and a test that fails without it.
`,
  "guideline-say-what-you-know": `For every claim that matters to the answer, make clear whether it is taken from the material I gave you, known in general, concluded, or guessed. Never invent a source, a quotation or a number. When the material contradicts itself, show both sides. When you do not know, say so and name who or what would know.
`,
};
