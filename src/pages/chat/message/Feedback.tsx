/** What the user tells the service about a reply: whether it was good, and that it was copied. */
import { ThumbsDown, ThumbsUp } from "lucide-react";
import { useState } from "react";
import { IconButton, useAction } from "#ui/index.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import { rateAnswer, sendFeedback } from "./api.ts";

/** The service knows a turn by these two. A reply read from history has neither, and can't be rated. */
const turnOf = ({ session_id, turn_idx }: ChatMessage) =>
  session_id && turn_idx !== undefined ? { session_id, turn_idx } : undefined;

export function reportFeedback(message: ChatMessage, signal: "thumbs_up" | "thumbs_down" | "copied"): void {
  const turn = turnOf(message);
  if (!turn) return;
  const task_class = signal === "copied" ? undefined : message.plan?.classified.task_class;
  sendFeedback({ ...turn, signal, model: message.model ?? undefined, task_class });
}

/** Shows a rating once the service has it. The other rating may replace it; the feedback signal is sent only once. */
export function FeedbackButtons({ message }: { message: ChatMessage }) {
  const [liked, setLiked] = useState<boolean>();
  const { busy, run } = useAction();
  const turn = turnOf(message);
  if (!turn) return null;

  const rate = async (up: boolean) => {
    if (up === liked) return;
    const { vendor, model } = message.attribution?.[0] ?? {};
    const key = [vendor || "unknown", model || "default", message.plan?.classified.task_class || "general"];
    if (!(await run(() => rateAnswer({ ...turn, rating: up ? 5 : 1, model_task_key: key.join(":") }))))
      return;
    if (liked === undefined) reportFeedback(message, up ? "thumbs_up" : "thumbs_down");
    if (!up) trackProductEvent("memory_thumbs_down");
    setLiked(up);
  };
  return (
    <>
      {[true, false].map((up) => {
        const label = up ? "Good answer" : "Bad answer";
        return (
          <IconButton
            key={label}
            className={up ? "reply__thumb--up" : "reply__thumb--down"}
            label={label}
            title={label}
            icon={up ? ThumbsUp : ThumbsDown}
            aria-pressed={liked === up}
            disabled={busy}
            onClick={() => rate(up)}
          />
        );
      })}
      {liked !== undefined && <span role="status">thanks</span>}
    </>
  );
}
