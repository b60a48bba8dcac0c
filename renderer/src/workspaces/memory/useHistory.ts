/** The conversations that match the filters, and the one of them that is open. */
import {
  type Dispatch,
  type SetStateAction,
  useCallback,
  useContext,
  useEffect,
  useRef,
  useState,
} from "react";
import { DAY_MS } from "#common/periods.ts";
import { errorText, useLatest } from "#ui/index.ts";
import { AccountChanges } from "../../app/shellState.ts";
import { agentsBridge, historyBridge, type Result, retrievalBridge } from "../../lib/bridge/index.ts";

type ConversationRow = Result<"history.list">["conversations"][number];
export type Conversation = Result<"history.get">["conversation"];

export interface HistoryFilters {
  query: string;
  tool: string;
  source: string;
  /** How many days back; empty for all. */
  days: string;
}
export const NO_FILTERS: HistoryFilters = { query: "", tool: "", source: "", days: "" };

const TYPING_PAUSE = 180;
const PAGE = 50;
const LOCKED_TEXT =
  "Private conversations are not shown, because their vault can't be opened right now. Unlock your keyring and try again, or see the cause under Settings, Vaults.";

export function useHistory(filters: HistoryFilters, onError: Dispatch<SetStateAction<string>>) {
  const { query, tool, source, days } = filters;
  const [found, setFound] = useState<{ rows: readonly ConversationRow[]; total: number; others: number }>({
    rows: [],
    total: 0,
    others: 0,
  });
  const accountChanges = useContext(AccountChanges);
  /** An account that its user has left is another one too. Whoever signs in next has not asked for the list of all. */
  const [allShownAt, setAllShownAt] = useState<number>();
  const withOthers = allShownAt === accountChanges;
  const filterText = JSON.stringify(filters);
  /** The filters that the rows belong to. A reload under them brings as many rows as there are. */
  const shown = useRef({ filterText: "", count: 0 });
  const [loadingMore, setLoadingMore] = useState(false);
  const [tools, setTools] = useState<readonly string[]>([]);
  const [listState, setListState] = useState<"loading" | "ready" | "error">("loading");
  const [selectedId, select] = useState<string | null>(null);
  const [detail, setDetail] = useState<Conversation | null>(null);
  const [detailState, setDetailState] = useState<"idle" | "loading" | "ready" | "error">("idle");
  const [reloads, setReloads] = useState(0);
  /** The open conversation could not be read. It is tried again once the list can be. */
  const isUnread = useRef(false);
  const [retries, setRetries] = useState(0);
  const beginSearch = useLatest();
  const beginDetail = useLatest();
  const report = useRef(onError);
  report.current = onError;

  const findPage = useCallback(
    (after?: ConversationRow) =>
      historyBridge.findConversations({
        query,
        limit: PAGE,
        ...(tool && { tool }),
        ...(source && { source }),
        ...(withOthers && { withOthers }),
        ...(days && { from: Date.now() - Number(days) * DAY_MS }),
        ...(after && { after: { id: after.id, timestamp: after.timestamp } }),
      }),
    [query, tool, source, days, withOthers],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload searches again
  useEffect(() => {
    const isNewest = beginSearch();
    const search = async () => {
      setListState("loading");
      report.current("");
      try {
        const { conversations, total, tools, locked, others = 0 } = await findPage();
        const rows = [...conversations];
        const wanted = shown.current.filterText === filterText ? shown.current.count : 0;
        while (rows.length > 0 && rows.length < Math.min(wanted, total) && isNewest()) {
          const { conversations: more } = await findPage(rows.at(-1));
          if (more.length === 0) break;
          rows.push(...more);
        }
        if (!isNewest()) return;
        shown.current = { filterText, count: rows.length };
        setFound({ rows, total, others });
        if (tools) setTools(tools);
        select((id) => (rows.some((one) => one.id === id) ? id : (rows[0]?.id ?? null)));
        if (locked) report.current(LOCKED_TEXT);
        setListState(locked ? "error" : "ready");
        if (isUnread.current) setRetries((count) => count + 1);
      } catch (error) {
        if (!isNewest()) return;
        report.current(errorText(error));
        setListState("error");
      }
    };
    if (!query) {
      void search();
      return;
    }
    const pause = setTimeout(search, TYPING_PAUSE);
    return () => clearTimeout(pause);
  }, [findPage, filterText, reloads, beginSearch]);

  async function loadMore(): Promise<void> {
    const isNewest = beginSearch();
    setLoadingMore(true);
    try {
      const { conversations } = await findPage(found.rows.at(-1));
      if (isNewest()) {
        const rows = [...found.rows, ...conversations];
        shown.current = { filterText, count: rows.length };
        setFound({ ...found, rows });
      }
    } catch (error) {
      if (isNewest()) report.current(errorText(error));
    }
    setLoadingMore(false);
  }

  useEffect(() => {
    setDetail(null);
    setDetailState(selectedId ? "loading" : "idle");
  }, [selectedId]);

  // The open conversation may go on elsewhere. It stays on the screen while it is read again.
  const selectedRow = JSON.stringify(found.rows.find(({ id }) => id === selectedId));
  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed row means a changed conversation
  useEffect(() => {
    const isNewest = beginDetail();
    isUnread.current = false;
    if (!selectedId) return;
    let told = "";
    historyBridge.get(selectedId).then(
      (conversation) => {
        if (!isNewest()) return;
        setDetail(conversation);
        setDetailState("ready");
      },
      (error) => {
        if (!isNewest()) return;
        isUnread.current = true;
        told = errorText(error);
        report.current(told);
        setDetailState("error");
      },
    );
    // What could not be read of one conversation is no word about the next one.
    return () => report.current((now) => (now === told ? "" : now));
  }, [selectedId, selectedRow, retries, beginDetail]);

  const reload = useCallback(() => setReloads((count) => count + 1), []);
  // Conversations also come from the account, and from the user's other devices.
  useEffect(() => historyBridge.onChanged(reload), [reload]);
  // What an agent has found is kept as a conversation.
  useEffect(
    () =>
      agentsBridge.onEvent(({ name }) => {
        if (name === "run.finished") reload();
      }),
    [reload],
  );
  useEffect(
    () =>
      retrievalBridge.onIndexProgress(({ phase }) => {
        if (phase === "idle") reload();
      }),
    [reload],
  );

  return {
    ...found,
    hasMore: found.rows.length < found.total,
    loadingMore,
    loadMore,
    showOthers: () => setAllShownAt(accountChanges),
    tools,
    listState,
    selectedId,
    select,
    detail,
    detailState,
    reload,
  };
}
