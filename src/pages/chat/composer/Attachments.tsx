/** The files of the draft, and why one was not taken. */

import { Paperclip, X } from "lucide-react";
import { ATTACHMENT_LIMITS, MIB } from "#common/chat/attachmentLimits.ts";
import { formatDecimal } from "#common/figures.ts";
import { Checkbox, IconButton, Notice, SvgIcon } from "#ui/index.ts";
import { totalSize } from "../../../lib/chat/attachments.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { useChatPage, useConversationState, usePageState } from "../state/context.ts";
import { keepOriginals, savesHistory } from "../state/page.ts";

/**
 * Shows the draft's files with a way to remove them, and the last attach error. Both come from the
 * page's state and are changed through page.setState, so nothing is held locally. With neither
 * files nor an error it renders nothing.
 */
export function Attachments() {
  const page = useChatPage();
  const attachments = usePageState((state) => state.attachments);
  const error = usePageState((state) => state.attachError);
  const keepsOriginals = usePageState((state) => state.keepOriginalFiles);
  const isSmart = useConversationState(({ settings }) => settings.composerPrivacy === "smart");
  const isSaved = usePageState(savesHistory);
  // The service keeps nothing of its files that it could read.
  const isEncrypted = authStore(({ user }) => user?.encryption_mode === "private");
  // Builds a new array without the file at that position, so the one held in the state isn't
  // mutated: removing index 1 of three files leaves the first and third. The error is cleared in
  // the same update, as it was about the former list.
  const remove = (index: number) =>
    page.setState({ attachments: attachments.toSpliced(index, 1), attachError: null });

  // The error stands outside the list's condition, because a refused file may leave the draft
  // empty. The checkbox appears only in Smart mode, with saved history and without private
  // encryption; hiding it doesn't change the stored choice. Sizes are rounded to whole units of
  // 1024 bytes, so 1536 bytes show as 2 KB, while the total is divided by MIB.
  return (
    <>
      {error && (
        <Notice kind="error" role="alert" onDismiss={() => page.setState({ attachError: null })}>
          {error}
        </Notice>
      )}
      {attachments.length > 0 && (
        <div className="composer__files">
          <ul aria-label="Attached files">
            {attachments.map(({ name, size }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be attached twice
              <li key={index}>
                <SvgIcon of={Paperclip} small />
                <span>{`${name} (${Math.round(size / 1024)} KB)`}</span>
                <IconButton label={`Remove ${name}`} icon={X} onClick={() => remove(index)} />
              </li>
            ))}
          </ul>
          {isSmart && isSaved && !isEncrypted && (
            <span
              className="note"
              title="In Smart mode the text of attached files is always remembered for this conversation. Ticking this also keeps the original files for 30 days."
            >
              <Checkbox
                checked={keepsOriginals}
                onChange={({ target }) => keepOriginals(page, target.checked)}
              >
                Keep original files for 30 days
              </Checkbox>
            </span>
          )}
          <span className="note">
            {`${attachments.length}/${ATTACHMENT_LIMITS.maxFiles} files · ${formatDecimal(totalSize(attachments) / MIB)}/${ATTACHMENT_LIMITS.maxTotalMib} MB`}
          </span>
        </div>
      )}
    </>
  );
}
