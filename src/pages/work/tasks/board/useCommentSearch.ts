/** Asks the service which tasks hold a search's words in their comments, which the board does not load. */
import { useEffect, useState } from "react";
import { useLoad } from "#ui/index.ts";
import { useDelay } from "../../../../lib/useDelay.ts";
import { workManagementApi } from "../../api.ts";

const TYPING_MS = 250;

export function useCommentSearch(projectId: string, typed = "") {
  const text = typed.trim();
  const [asked, setAsked] = useState("");
  const typing = useDelay();
  useEffect(() => typing.start(() => setAsked(text), TYPING_MS), [typing, text]);
  const { data, error } = useLoad(() => workManagementApi.findInComments(projectId, asked), {
    key: asked,
    enabled: asked !== "",
  });
  const isCurrent = text === asked;
  return {
    foundIds: (isCurrent && data) || [],
    isSearching: text !== "" && !(isCurrent && (data || error)),
  };
}
