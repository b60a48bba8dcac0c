/** What "Download my data" gives: the account's conversations, each as the document that the history keeps. */
import { asRecord, parseJson } from "../normalise.ts";
import {
  buildMessage,
  conversationOf,
  conversationsIn,
  firstText,
  type ImportedConversation,
  type Item,
  itemsOf,
} from "./conversation.ts";

export const isStoredConversation = ({ blob, encrypted }: Item): boolean =>
  typeof blob === "string" && typeof encrypted === "boolean";

/** Those that are encrypted end to end are left out: only the account's own passphrase opens them. */
export const parseCorvaneExport = (document: unknown): ImportedConversation[] =>
  conversationsIn(document, "conversations")
    .filter(({ encrypted }) => encrypted !== true)
    .map((item) => {
      const { messages, created_at } = asRecord(parseJson(firstText(item.blob)));
      return conversationOf(firstText(item.tool) || "dw-web", {
        id: item.id,
        title: item.title,
        created: created_at ?? item.updated_at,
        updated: item.updated_at,
        messages: itemsOf(messages).flatMap(({ role, content, timestamp, _privacy }) =>
          buildMessage(role === "user", firstText(content), timestamp).map((message) => ({
            ...message,
            ...(_privacy === "private" && { _privacy }),
          })),
        ),
      });
    });
