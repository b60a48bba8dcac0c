/** The profile of data-loss prevention, and a preview of what it redacts. */
import { dlpApi } from "#common/api/admin/dlp.ts";
import { sumByKey } from "#common/figures.ts";
import { replaceSpans } from "#common/redaction/pseudonyms.ts";
import { defineRoutes } from "../../../routes.ts";
import { createDlp, DEFAULT_DLP_PROFILE } from "../../../services/dlp.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";

export default defineRoutes(dlpApi, ({ use }) => {
  const dlp = use(createDlp);
  return {
    "GET /v1/dlp": () => {
      const profile = dlp.find();
      return {
        profile: profile ?? DEFAULT_DLP_PROFILE,
        saved: profile !== undefined,
        finds_names: dlp.findsNames(),
      };
    },
    "PUT /v1/dlp": ({ body }) => {
      dlp.save(mergeSaved(dlp.find() ?? DEFAULT_DLP_PROFILE, body));
      return {};
    },
    "POST /v1/dlp/preview": async ({ body: { text } }) => {
      const spans = await dlp.preview(text);
      const counts = sumByKey(
        spans,
        ({ rule }) => rule.label,
        () => 1,
      );
      return {
        text: replaceSpans(text, spans),
        total: spans.length,
        redactions: [...counts].map(([label, count]) => ({ label, count })),
      };
    },
  };
});
