/** Shows one answer of several models that somebody made public, with its question and each model's reply. */

import { useEffect, useState } from "react";
import { useParams } from "react-router";
import { pathSegment } from "#common/pathSegment.ts";
import { vendorLabel } from "#common/vendors.ts";
import { LoadingState } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { config } from "../../lib/config.ts";
import { fetchShare, ShareRefused } from "./fetchShare.ts";

/**
 * Describes what the service is expected to send; nothing checks the reply against it. The fields
 * are optional for that reason, and the page has to cope with each one missing.
 */
interface ShareReceipt {
  mode?: string;
  prompt?: string;
  synthesized_answer?: string;
  council_responses?: { vendor: string; model?: string; content?: string }[];
  attribution_url?: string;
}

/**
 * Rejects in two ways that the page tells apart: fetchShare throws a ShareRefused when there is no
 * connection or the status is 500 or above, and other failures come out as ordinary errors.
 */
async function fetchReceipt(shareId: string): Promise<ShareReceipt> {
  const response = await fetchShare(`/v1/shares/receipt/${pathSegment(shareId)}`);
  // Read before the status is looked at, so a body that isn't JSON rejects here already. The page
  // shows the same text for that as for the error below.
  const receipt = await response.json();
  if (!response.ok) throw new Error("not found");
  return receipt;
}

/** Keeps search engines away while the page is shown. */
function useNoIndex(): void {
  useEffect(() => {
    const meta = document.createElement("meta");
    meta.name = "robots";
    meta.content = "noindex, nofollow";
    document.head.append(meta);
    // Moving to another page of the app keeps the same document, so without this the tag would go
    // on applying to pages that may be indexed.
    return () => meta.remove();
  }, []);
}

/** A link that runs something instead of leading somewhere is no link. */
const webLink = (url: string | undefined) => (url && /^https?:\/\//i.test(url) ? url : undefined);

export function ShareReceiptPage() {
  const { shareId = "" } = useParams();
  // One state for three cases, so that a receipt and an error can't be there at once. A failure is
  // stored as the error object itself, because the page later needs its class to choose the text.
  const [receipt, setReceipt] = useState<ShareReceipt | "loading" | Error>("loading");
  useNoIndex();

  useEffect(() => {
    // Belongs to one run of the effect. If the id changes while a request is under way, the
    // cleanup sets the old run's flag to false, and its late reply can't replace the newer share.
    let current = true;
    // Needed when the id changes on a page that is already shown: the former answer would
    // otherwise stand under the new address until the reply comes.
    setReceipt("loading");
    fetchReceipt(shareId).then(
      (found) => current && setReceipt(found ?? new Error("not found")),
      (failure) => current && setReceipt(failure),
    );
    return () => {
      current = false;
    };
  }, [shareId]);

  // After this branch the state can only be a receipt. For the failures, a ShareRefused brings its
  // own message, so a visitor who is offline isn't told that the answer is gone; everything else
  // reads as not found.
  if (receipt === "loading" || receipt instanceof Error) {
    return (
      <main className="full-notice">
        {receipt === "loading" ? (
          <LoadingState label="Loading shared answer..." />
        ) : (
          <>
            <div role="alert">
              <h1 className="lead">
                {receipt instanceof ShareRefused
                  ? receipt.message
                  : "This shared answer was not found. It may have been removed by its owner."}
              </h1>
            </div>
            <a href={config.webOrigin}>Go to Corvane →</a>
          </>
        )}
      </main>
    );
  }
  return (
    <main className="page public-page shared">
      <h1 className="title">Shared {receipt.mode} answer</h1>
      <p className="lead">Personal details and secrets were removed before sharing. Some can be missed.</p>
      <section className="block">
        <h2 className="heading">Question</h2>
        <p className="asked as-written">{receipt.prompt}</p>
      </section>
      <section className="block">
        <h2 className="heading">Combined answer</h2>
        <Prose text={receipt.synthesized_answer} />
      </section>
      <section className="block">
        <h2 className="heading">Individual responses</h2>
        {receipt.council_responses?.map(({ vendor, model, content }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the replies never change their order
          <article className="card" key={at}>
            <h3 className="heading">
              {vendorLabel(vendor)}
              {model && ` (${model})`}
            </h3>
            <Prose text={content} />
          </article>
        ))}
      </section>
      <a className="button" href={webLink(receipt.attribution_url)}>
        Try Corvane
      </a>
    </main>
  );
}
