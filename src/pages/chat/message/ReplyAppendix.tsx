/** What stands behind an answer of several models or of a web search. Most replies have none of it. */

import { vendorLabel } from "#common/vendors.ts";
import { Disclosure, textDirection } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { ExternalLink } from "../../../components/ExternalLink.tsx";
import { CouncilResult } from "../details/CouncilResult.tsx";
import { comparedAnswers } from "./labels.ts";
import type { MessageItemProps } from "./props.ts";
import { ShareReceiptButton, type ShareReceiptProps } from "./ShareReceiptButton.tsx";

/**
 * Each pair holds the key in the message's stages and the title to show. The order here is the
 * order on screen, and a stage that is missing or empty gets no excerpt.
 */
const DRIFT_STAGES = [
  ["draft", "Draft"],
  ["critique", "Critique"],
  ["refined", "Refined"],
] as const;

/**
 * Only modelNames is taken out of the props. The rest goes on whole to ShareReceiptButton, so a
 * field added to ShareReceiptProps reaches it without a change here.
 */
export default function ReplyAppendix({
  modelNames,
  ...receipt
}: ShareReceiptProps & Pick<MessageItemProps, "modelNames">) {
  // Each block below depends on its own field, so one reply can show several. In a comparison the
  // individual responses are not listed here, but the share button still stands. Responses and
  // sources are keyed by their place, because the same vendor, model or address may occur twice.
  const { council_responses: responses, stages, search_results, verify_result } = receipt.msg;
  const sources = search_results?.sources;
  return (
    <div className="reply__appendix">
      {responses && responses.length > 0 && (
        <>
          {!comparedAnswers(receipt.msg) && (
            <Disclosure summary={`View individual responses (${responses.length})`}>
              {Array.from(responses.entries(), ([place, { vendor, model, content }]) => (
                <Excerpt
                  key={place}
                  title={vendorLabel(vendor)}
                  note={modelNames?.get(`${vendor}:${model}`) ?? model}
                  text={content}
                />
              ))}
            </Disclosure>
          )}
          <ShareReceiptButton {...receipt} />
        </>
      )}
      {stages && (
        <Disclosure summary="View drift stages (draft → critique → refined)">
          {DRIFT_STAGES.map(
            ([stage, title]) => stages[stage] && <Excerpt key={stage} title={title} text={stages[stage]} />,
          )}
        </Disclosure>
      )}
      {verify_result && <CouncilResult result={verify_result} modelNames={modelNames} />}
      {sources && sources.length > 0 && (
        <Disclosure summary={`Web sources (${sources.length})`}>
          <ul className="reply-excerpt">
            {Array.from(sources.entries(), ([place, { url, title }]) => (
              <li key={place}>
                <ExternalLink href={url}>{title || url}</ExternalLink>
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
    </div>
  );
}

/**
 * One titled text, used for a council response as well as for a drift stage. Only the responses
 * pass a note, which names the model.
 */
function Excerpt({
  title,
  note,
  text,
}: {
  title: string | undefined;
  note?: string | undefined;
  /**
   * A response may come without text. It is then drawn as an empty string, so that the direction
   * check and the Markdown renderer both get a string.
   */
  text: string | undefined;
}) {
  return (
    <div className="reply-excerpt">
      <p>
        <strong>{title}</strong> <span className="note">{note}</span>
      </p>
      <div dir={textDirection(text ?? "")}>
        <Prose text={text ?? ""} />
      </div>
    </div>
  );
}
