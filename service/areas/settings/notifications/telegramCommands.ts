/** What the Telegram bot does for an account that has connected its chat: keep a note, and answer a question. */
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { chooseLayers, withPromptDefaults } from "../../../services/assistant/contextLayers.ts";
import { createLocalChoice } from "../../../services/assistant/localChoice.ts";
import { createAssertions } from "../../../services/memories/assertions.ts";
import { createTelegram } from "../../../services/notifications/telegram.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createProjects } from "../../../services/projects.ts";

export function startTelegramBot({ use }: ServiceContext): void {
  const [telegram, assistant, assertions] = [
    use(createTelegram),
    use(createAssistant),
    use(createAssertions),
  ];
  const [preferences, projects] = [use(createPreferences), use(createProjects)];
  const findLocalPin = use(createLocalChoice);
  telegram.handle("remember", {
    scope: "capture",
    description: "Save a note to your memory",
    async run({ accountId }, content) {
      const { action } = assertions.remember(accountId, { content, origin: "capture", tool: "telegram" });
      return action === "review" ? "Saved. It waits in your memory's review list." : "Saved.";
    },
  });
  telegram.handle("ask", {
    scope: "ask",
    description: "Ask a question about what Corvane knows",
    isSlow: true,
    async run({ accountId }, prompt) {
      // A private question is made unrecognisable in the browser, which has no part in this.
      const { default_privacy_mode: privacyMode, prompt_defaults: defaults } = preferences.get(accountId);
      if (privacyMode === "private")
        return "Your conversations are private by default, so I ask no model for you here.";
      return withCutNote(
        await assistant.ask({
          ...{ accountId, purpose: "telegram", program: "Telegram", prompt },
          // Contact details and account numbers are hidden at every level. In the chat, the browser does that.
          redaction: "always",
          layers: chooseLayers(withPromptDefaults({}, defaults)),
          projectId: projects.findActive(accountId)?.id,
          pin: findLocalPin(accountId),
          conversationId: undefined,
        }),
      );
    },
  });
  telegram.start();
}
