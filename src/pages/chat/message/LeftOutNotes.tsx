/** What the model did not get of the conversation. Nobody could tell it from the answer. */
import { pluralize } from "#common/text.ts";
import { LinkButton } from "#ui/index.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { useRightRail } from "../../../lib/inspector/RightRailProvider.tsx";

/**
 * The caller passes at least one name, since an empty list would leave a gap in the sentence. Two
 * files read "without a.pdf, b.pdf" and are called "them", one file is called "it".
 */
function MissingFiles({ names }: { names: readonly string[] }) {
  const them = names.length > 1 ? "them" : "it";
  return (
    <p className="turn__foot">
      {`Answered without ${names.join(", ")} from earlier in this conversation. Attach ${them} again if your question needs ${them}.`}
    </p>
  );
}

/**
 * Pressing the button sets the shared right rail state, and the button goes once compactDisabled
 * is true. The sentence stays, because it speaks of an answer that has already been given.
 */
function MissingMessages({ count }: { count: number }) {
  const { compactDisabled, setCompactDisabled } = useRightRail();
  return (
    <p className="turn__foot">
      {`Of the first ${pluralize(count, "message")} of this long conversation, at most the parts that bear on the question went along.`}{" "}
      {!compactDisabled && (
        <LinkButton onClick={() => setCompactDisabled(true)}>Send all from now on</LinkButton>
      )}
    </p>
  );
}

export function LeftOutNotes({ message }: { message: ChatMessage }) {
  const { missing_files: files = [], compaction_stats, context_meta } = message;
  // A message without compaction stats counts as zero left out, so it gets no note.
  const count = compaction_stats?.messages_left_out ?? 0;
  // Who chose to send only the last messages knows it.
  const isOwnChoice = context_meta?.strategy === "recent";
  // The two notes are decided apart from each other: both may stand here, or neither.
  return (
    <>
      {files.length > 0 && <MissingFiles names={files} />}
      {count > 0 && !isOwnChoice && <MissingMessages count={count} />}
    </>
  );
}
