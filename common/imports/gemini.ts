/** Gemini's export is a list of activities, each a prompt with its answer as HTML. */
import { asRecord, cutText } from "../normalise.ts";

const PROMPT_PREFIX = "Prompted ";

export function isGeminiActivity(item: unknown): boolean {
  const { time, header } = asRecord(item);
  return time != null && cutText(header, 200).includes("Gemini");
}

/** Undefined for feedback and canvas records. In other languages the title's prefix differs and stays. */
export function readGeminiActivity(
  item: unknown,
): { prompt: string; answerHtml: string[]; time: string } | undefined {
  const { title, time, safeHtmlItem } = asRecord(item);
  const text = typeof title === "string" ? title : "";
  const prompted = text.startsWith(PROMPT_PREFIX);
  if (!isGeminiActivity(item) || !(prompted || safeHtmlItem)) return undefined;
  return {
    prompt: prompted ? text.slice(PROMPT_PREFIX.length) : text,
    answerHtml: (Array.isArray(safeHtmlItem) ? safeHtmlItem : []).map((part) =>
      String(asRecord(part).html ?? ""),
    ),
    time: String(time),
  };
}
