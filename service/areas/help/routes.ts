/** "Ask Corvane": answers from the help articles and from the account's own figures, and the intake of bug reports. */
import { randomUUID } from "node:crypto";
import { helpApi } from "#common/api/help.ts";
import { defineRoutes } from "../../routes.ts";
import { strangerOf } from "../../sender.ts";
import { createBugReports } from "../../services/bugReports.ts";
import { createRateLimits } from "../../services/rateLimits.ts";
import { createDocsChat } from "./docsChat.ts";
import { createUsageChat } from "./usageChat.ts";

const QUESTIONS_A_MINUTE = 30;
const REPORTS_AN_HOUR = 30;

export default defineRoutes(helpApi, ({ use }) => {
  const [docsChat, usageChat] = [use(createDocsChat), use(createUsageChat)];
  const [bugReports, limits] = [use(createBugReports), use(createRateLimits)];
  return {
    "POST /v1/public/docs-chat": async ({ account, body, signal, c }) => {
      limits.take(`docs chat ${account?.id ?? strangerOf(c)}`, QUESTIONS_A_MINUTE);
      // The widget does not pseudonymise in the browser, as the other privacy modes promise of what reaches a vendor.
      const isSmart = (c.req.header("X-DW-Privacy-Mode") ?? "smart") === "smart";
      return {
        ...(await docsChat.answer(body, isSmart ? account?.id : undefined, signal)),
        session_id: body.session_id ?? randomUUID(),
      };
    },
    "POST /v1/private/data-chat": ({ account, body }) => {
      limits.take(`data chat ${account.id}`, QUESTIONS_A_MINUTE);
      return usageChat.answer(account.id, body);
    },
    "POST /v1/feedback/bug": ({ account, body }) => {
      limits.take(`bug reports ${account.id}`, REPORTS_AN_HOUR, 60);
      bugReports.add(account.id, body);
      return { tracked: true };
    },
  };
});
