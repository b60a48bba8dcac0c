/** What Corvane remembers: the conversation history of this computer, to search, read, bring in and take out. */

import { Circle, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { isAccountCopy, RECORDING_TOOL } from "#common/desktopChats.ts";
import { pluralize } from "#common/text.ts";
import { toolLabel } from "#common/toolNames.ts";
import {
  AlertLine,
  announce,
  Button,
  Chip,
  errorText,
  IconButton,
  LoadMore,
  Mark,
  PaneEmptyState,
  PickRow,
  SearchField,
  Select,
  StatusLine,
  SvgIcon,
  useFoundNews,
} from "#ui/index.ts";
import type { BesideChatInput } from "../../app/workspaceInputs.ts";
import { useSyncStatus } from "../../bars/useStatus.ts";
import { historyBridge } from "../../lib/bridge/index.ts";
import { continueInChat, removeFromChat } from "../../lib/chatDraft.ts";
import { confirmed } from "../../lib/questions.ts";
import { DesktopPlaneBadge } from "../../planes/DesktopPlaneBadge.tsx";
import { HISTORY_FACTS, HISTORY_WITH_ACCOUNT_FACTS, PAIRED_HISTORY_FACTS } from "../../planes/planes.ts";
import { usePrivatePlane } from "../../planes/usePrivatePlane.ts";
import { ConversationPage } from "./ConversationPage.tsx";
import { Portability } from "./Portability.tsx";
import { formatHistoryRowTime, placeLabel } from "./texts.ts";
import { type Conversation, type HistoryFilters, NO_FILTERS, useHistory } from "./useHistory.ts";
import "./memory.css";

/**
 * The empty value stands for no filter. The checks for active filters go by truthiness, so the
 * entry for everything has to stay falsy.
 */
const SOURCES = [
  ["", "All sources"],
  ["local", "On this device"],
  ["capture", "Live capture"],
  ["cloud", "Synced"],
] as const;

/**
 * Days are kept as strings, like the other filter values, and the empty one again sets no limit.
 */
const AGES = [
  ["", "All dates"],
  ["7", "Last 7 days"],
  ["30", "Last 30 days"],
  ["90", "Last 90 days"],
] as const;

/**
 * The filters held here drive useHistory, which supplies the rows, the total and the opened
 * conversation. ConversationPage and Portability get data and callbacks from here, and their
 * changes come back as a reload or a cleared selection. Errors and notices from all of them end in
 * one place above the list.
 */
export default function MemoryWorkspace({ onNavigate }: BesideChatInput) {
  const [filters, setFilters] = useState(NO_FILTERS);
  // Shared by the history hook, the actions on one conversation and Portability, so a later
  // message replaces an earlier one.
  const [error, setError] = useState("");
  const [notice, setNotice] = useState("");
  const history = useHistory(filters, setError);
  const { rows, total, listState, detail, detailState, select, reload } = history;
  // The count includes this computer, so 1 means that it is paired with none.
  const isPaired = useSyncStatus().deviceCount > 1;
  // Judged from the rows that are loaded, so it can turn true when more of the list arrives.
  const hasAccountCopies = rows.some(({ id }) => isAccountCopy(id));
  const ownFacts = isPaired ? PAIRED_HISTORY_FACTS : HISTORY_FACTS;
  // The total is withheld until the list is ready, so that a figure from an earlier search is not
  // taken for the result of this one.
  useFoundNews(filters.query, listState === "ready" ? total : undefined, "conversation");
  // Merges into the latest state, so a change to one filter keeps the others, even when two
  // changes come before the next render.
  const filter = (changes: Partial<HistoryFilters>) => setFilters((before) => ({ ...before, ...changes }));

  // In a narrow window the conversation stands below the list.
  const reader = useRef<HTMLElement>(null);
  // Set only by a click on a row. A conversation that opens without one leaves it undefined and
  // therefore doesn't scroll the window.
  const [pickedId, setPickedId] = useState<string>();
  // A click comes before its conversation has loaded. With A open and B clicked this is false
  // until detail holds B, and the change to true is what starts the effect below.
  const isPickedOpen = pickedId !== undefined && detail?.id === pickedId;
  useEffect(() => {
    // “nearest” moves nothing if the reader is already in view, as in a wide window. The method
    // itself is called optionally because test environments without layout may lack it.
    if (isPickedOpen) reader.current?.scrollIntoView?.({ block: "nearest" });
  }, [isPickedOpen]);

  // What follows a removal: the selection is dropped first, since it may point to a conversation
  // that is gone, and then the list is read anew.
  const startOver = () => {
    select(null);
    reload();
  };

  // Hands the conversation to the chat and then goes there. The order matters: if fetching the
  // newest messages fails, the user stays on this page and reads why, instead of arriving in a
  // chat without the conversation.
  const goOn = async (conversation: Conversation) => {
    try {
      // Of a very long one the first messages stand here, and the chat goes on from the last.
      continueInChat(conversation.truncated ? await historyBridge.getNewest(conversation.id) : conversation);
      onNavigate("chat");
    } catch (failure) {
      setError(errorText(failure));
    }
  };

  /** Says what goes beside this computer's copy, or who keeps one. */
  const describeReach = ({ id, shared }: Conversation): string => {
    // Comes before the question of pairing, because for a conversation of the account the effect
    // reaches beyond the devices, whether or not any are paired.
    if (isAccountCopy(id))
      return " With the next sync it is deleted from your account too. What memory has learned from it stays there.";
    // With no other device there is nothing to add, and the question stays one sentence long.
    if (!isPaired) return "";
    // What was imported or captured lies on this computer alone.
    return shared
      ? " Your other devices keep it."
      : " None of your other devices has it. This cannot be undone.";
  };

  // Asks first, naming the title and how far the removal reaches. Only a yes goes on, and the list
  // is read again only once the removal has succeeded.
  const remove = async (conversation: Conversation) => {
    const { id, title } = conversation;
    const question = `Remove “${title}” from local context?${describeReach(conversation)}`;
    if (!(await confirmed(question, "Remove"))) return;
    try {
      // The removal is passed as a function together with the id, so that the chat's side can be
      // dealt with along with it. Portability does the same with undefined in place of an id when
      // it removes many.
      await removeFromChat(id, () => historyBridge.retract(id));
      // The row and the page vanish with the removal, so the title is announced for those who
      // can't see that.
      announce(`Removed: ${title}`);
      startOver();
    } catch (failure) {
      // The selection and the rows stay as they were, so the removal can be tried again from the
      // same page.
      setError(errorText(failure));
    }
  };

  return (
    <section className="memory-workspace" aria-label="Conversation memory">
      <header className="workspace-head">
        <p className="workspace-head__line">
          Search context captured from your CLI, desktop, editor, and connected AI tools.
        </p>
        {(listState === "ready" || total > 0) && (
          <p>
            <strong>{total.toLocaleString()}</strong>{" "}
            <span className="note">
              {total === 1 ? "conversation" : "conversations"}{" "}
              {Object.values(filters).some(Boolean) ? "found" : "indexed"}
            </span>
          </p>
        )}
        <DesktopPlaneBadge
          plane={usePrivatePlane()}
          facts={hasAccountCopies ? HISTORY_WITH_ACCOUNT_FACTS : ownFacts}
        />
      </header>

      <div className="memory-tools">
        <SearchField
          className="memory-search"
          large
          label="Search conversation history"
          placeholder="Search decisions, code, ideas…"
          maxLength={500}
          value={filters.query}
          onType={(query) => filter({ query })}
          end={
            filters.query && (
              <IconButton label="Clear search" icon={X} onClick={() => filter({ query: "" })} />
            )
          }
        />
        {/* biome-ignore lint/a11y/useSemanticElements: the filters are no form */}
        <div className="memory-filters" role="group" aria-label="Filter by tool or source">
          <Chip checked={filters.tool === ""} onClick={() => filter({ tool: "" })}>
            All
          </Chip>
          {history.tools.map((tool) => (
            <Chip key={tool} checked={filters.tool === tool} onClick={() => filter({ tool })}>
              {toolLabel(tool)}
            </Chip>
          ))}
          <Select
            quiet
            aria-label="Filter by source"
            value={filters.source}
            options={SOURCES}
            onPick={(source) => filter({ source })}
          />
          <Select
            quiet
            aria-label="Filter by date"
            value={filters.days}
            options={AGES}
            onPick={(days) => filter({ days })}
          />
        </div>
        <Portability
          total={total}
          tool={filters.tool}
          isNarrowed={Boolean(filters.query || filters.source || filters.days)}
          onError={setError}
          onNotice={setNotice}
          onImported={reload}
          onRemoved={startOver}
          hasAccountCopies={hasAccountCopies}
          isPaired={isPaired}
          hasOtherTools={history.tools.some((tool) => tool !== RECORDING_TOOL)}
        />
        {(error || notice) && (
          <div className="memory-news">
            {error && <AlertLine onRetry={reload}>{error}</AlertLine>}
            {notice && <StatusLine onDismiss={() => setNotice("")}>{notice}</StatusLine>}
          </div>
        )}
      </div>

      <div className="memory-browser">
        <section className="memory-list" aria-label="Conversations">
          {listState === "loading" && (
            <p className="memory-list__line note" role="status">
              Loading your memory…
            </p>
          )}
          {listState === "ready" && rows.length === 0 && (
            <div
              className="memory-list__line"
              role={Object.values(filters).some(Boolean) ? "status" : undefined}
            >
              <strong>No conversations found</strong>
              <p className="note">
                {filters.query
                  ? "Try a broader search."
                  : "Use Corvane Chat, the CLI, or an editor integration to start capturing."}
              </p>
            </div>
          )}
          {rows.map((row) => (
            <PickRow
              key={row.id}
              start={<Mark of={toolLabel(row.tool)} />}
              title={row.title}
              end={<time>{formatHistoryRowTime(row.timestamp)}</time>}
              line={row.excerpt || pluralize(row.messageCount, "message")}
              note={`${toolLabel(row.tool)} · ${placeLabel(row, isPaired)}`}
              current={row.id === history.selectedId}
              onPick={() => {
                // Opens the conversation in the hook; the id kept beside it marks this opening as
                // the user's own, which allows the scrolling.
                select(row.id);
                setPickedId(row.id);
              }}
            />
          ))}
          <LoadMore
            hasMore={history.hasMore && listState !== "loading"}
            loading={history.loadingMore}
            onLoadMore={() => void history.loadMore()}
          />
          {history.others > 0 && (
            <div className="memory-list__line">
              <p className="note">
                Not listed: {pluralize(history.others, "conversation")} of another account
              </p>
              <div>
                <Button variant="quiet" small onClick={history.showOthers}>
                  Show all
                </Button>
              </div>
            </div>
          )}
        </section>
        <section ref={reader} className="memory-detail" aria-label="Conversation">
          {detail && (
            <ConversationPage
              conversation={detail}
              isPaired={isPaired}
              onContinue={() => void goOn(detail)}
              onRemove={() => void remove(detail)}
            />
          )}
          {detailState === "idle" && rows.length > 0 && (
            <PaneEmptyState icon={<SvgIcon of={Circle} />} text="Select a conversation." />
          )}
          {detailState === "loading" && <PaneEmptyState text="Opening conversation…" />}
        </section>
      </div>
    </section>
  );
}
