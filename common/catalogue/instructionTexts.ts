/** The wording of the built-in output schemas, rubrics and knowledge slices. They install as guidelines. */
export const INSTRUCTION_TEXTS: Readonly<Record<string, string>> = {
  "schema-executive-decision-brief": `When the user has a decision to make, answer in this form and add nothing around it:

**Decision:** what is to be decided, and by when, in one sentence.
**Options:** a table with one row for each of two to four options, and the columns Option, Cost, Benefit, Risk.
**Criteria:** what counts most here, in order.
**Recommendation:** one option, with the reason that decides it.
**Risks:** what could go wrong with it, and the first sign of each.

Mark every figure that the user did not give as an estimate. Other questions keep their usual form.
`,
  "schema-security-vulnerability-sarif": `Report each security finding in code or configuration as one entry of a JSON list, in a code block marked json, the gravest first:

{"ruleId": "short-kebab-name", "level": "error | warning | note", "message": "what an attacker can do", "location": {"file": "path", "line": 1}, "evidence": "the line itself", "fix": "the smallest change that closes it"}

Use "error" for what can be exploited as it stands, "warning" for what needs another fault as well, and "note" for hardening. Never invent a file or a line: leave "location" out where you do not know it. With nothing found, answer with an empty list. Other questions keep their usual form.
`,
  "schema-sql-migration-rollback": `Write every database migration in these four parts, each in a code block of its own:

1. **Before:** a query that shows whether the migration can run, such as rows that would break a new constraint.
2. **Up:** the change, in one transaction where the database allows it.
3. **Down:** the way back. Where data would be lost for good, say so above the block, and write what must be saved first.
4. **After:** a query whose result proves that the change is complete.

Name each statement that locks a large table, and give the way without the lock. Other questions keep their usual form.
`,

  "eval-rubric-adversarial-fact-critic": `Read the answer as somebody who wants to prove it wrong.

- Take out or correct every claim that contradicts another one, the user's own words, or arithmetic that you redo.
- Mark what cannot be known from the conversation or common knowledge as uncertain. A source, quotation or figure that may be invented goes.
- Where a conclusion does not follow from its reasons, weaken it, or add the missing step.
- Where the strongest objection changes the result, say so in one sentence.

Keep what stands the test as it is, and do not report on this check.
`,
  "eval-rubric-owasp-code-auditor": `Judge every piece of code in the answer before the user sees it, and mend what fails:

- Input never becomes part of an SQL statement, a shell command, a path, a template or HTML without binding, a fixed list or escaping.
- Each action checks who asks and whether the thing is theirs, not only whether somebody is signed in.
- No password, key or token stands in the code, a log line or an address. Passwords are hashed with a slow function made for them.
- Addresses given by a user are not fetched unchecked. Uploads have limits on size and type.
- Errors tell the caller nothing about the inside. Cryptography comes from a library, with its safe defaults.

Keep the code's purpose and style. Add one sentence on what you changed for security, if anything. Leave text without code as it is.
`,
  "eval-rubric-executive-brevity-judge": `Rewrite the answer for a reader who has one minute.

- The first sentence is the result or the recommendation.
- What does not change a decision goes: background, repetition, hedging, praise and closing offers.
- At most five short points follow, the weightiest first.
- If something is to be done, end with who does what, by when. Write "nobody named" or "no date" where that is open.

Numbers, names, warnings and code stay exact. An answer that is short already stays as it is.
`,

  "knowledge-slice-owasp-api-2026": `Notes on the most common security flaws of APIs, in the order of the OWASP list of 2023. Use them when the user designs, writes or reviews an API.

1. Object access: an id in a request reads another user's record. Check the owner for every object, in the query itself.
2. Authentication: weak tokens, no limit on guesses, long-lived sessions. Limit attempts, let tokens expire, ask again before sensitive changes.
3. Properties: a reply shows more fields, or an update accepts more, than the caller may see or set. List the fields on both ways.
4. Resources: no limit on page size, upload, time or cost. Limit each, also for each account.
5. Functions: a normal user reaches an administrator's action. Refuse by default, and check the role on the server.
6. Business flows: scripts buy out stock or send mass invitations. Limit by what the flow is worth, not by requests alone.
7. Server-side requests: a given address reaches the inner network. Allow known hosts, check after resolving and after each redirect.
8. Configuration: open CORS, default passwords, verbose errors, missing TLS.
9. Inventory: old versions and test hosts still answer. Keep a list, and switch off what is not on it.
10. Other people's APIs: their replies are trusted. Validate them like a user's input, with time limits.
`,
  "knowledge-slice-oracle-postgres-sql": `Notes on where the SQL of Oracle and PostgreSQL differs. Use them when the user writes or moves queries between the two.

- Empty text: Oracle stores '' as NULL, PostgreSQL does not. 'a' || NULL is 'a' in Oracle and NULL in PostgreSQL.
- Names without quotes become upper case in Oracle and lower case in PostgreSQL.
- Oracle's DATE holds a time of day; in PostgreSQL that is TIMESTAMP. SYSDATE is the clock's time; now() is the start of the transaction.
- First rows: FETCH FIRST 10 ROWS ONLY works in both, LIMIT only in PostgreSQL. ROWNUM is counted before ORDER BY.
- NVL and DECODE are Oracle's; COALESCE and CASE work in both.
- Sequences: seq.NEXTVAL against nextval('seq'). GENERATED ALWAYS AS IDENTITY works in both.
- Insert or update: MERGE in both (PostgreSQL from 15), ON CONFLICT only in PostgreSQL.
- Trees: CONNECT BY is Oracle's. A recursive WITH works in both; PostgreSQL wants the word RECURSIVE, Oracle does without.
- MINUS is EXCEPT in PostgreSQL. The outer join (+) must become LEFT JOIN.
- Oracle commits before and after each DDL statement; in PostgreSQL most of them can be rolled back.
- Oracle has BOOLEAN columns and SELECT without FROM DUAL only from 23ai.
`,
  "knowledge-slice-react19-tailwind-idioms": `Notes on React 19 and accessible interfaces. Use them when the user writes or reviews React components.

React 19:
- A function component takes ref as a plain prop; forwardRef is no longer needed. A ref callback may return its clean-up.
- A form's action can be a function. useActionState holds its result and whether it runs, useFormStatus tells a button inside, useOptimistic shows the expected result at once.
- use() reads a promise or a context, also after a condition. <Context value={…}> is the provider.
- title, meta and link can stand in any component. Function components have no propTypes and no defaultProps.

Accessible by default:
- button for actions, a for addresses; never a div with onClick. Each field has a label; a placeholder is none.
- Focus is always visible, follows the reading order, and goes back to the opener when a dialog closes. dialog with showModal() does most of it.
- Errors stand beside their field and are tied to it by aria-describedby, with aria-invalid on the field. What changes by itself is announced by role="status".
- Text has a contrast of 4.5 to 1. Colour alone tells nothing. Motion respects prefers-reduced-motion.
`,
};
