/** The transfers of this session, for the list and for the tiles above it. */
import { useEffect } from "react";
import { useLoad } from "#ui/index.ts";
import { sharesBridge } from "../../lib/bridge/index.ts";
import { mergeTransferProgress } from "./transfers.ts";

export type Transfers = ReturnType<typeof useTransfers>;

export function useTransfers() {
  const { data, setData, reload } = useLoad(() => sharesBridge.listTransfers().catch(() => []));
  useEffect(
    () =>
      sharesBridge.onTransferProgress((event) => setData((list) => mergeTransferProgress(list ?? [], event))),
    [setData],
  );
  return { list: data ?? [], reload };
}
