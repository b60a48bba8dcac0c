/** The agreement step of a new tester: the form opens once the document has been read to its end. */
import { useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { sessionStore } from "#ui/helpers/storage.ts";
import { Button, LoadingState, Notice, useAction } from "#ui/index.ts";
import { failureStatus, failureText } from "../../lib/api/errors.ts";
import { sha256 } from "../../lib/crypto/recovery.ts";
import { takeNextPath } from "../../lib/navigation/nextPath.ts";
import { onSubmit } from "../../lib/onSubmit.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { TESTER_PENDING_KEY } from "../../lib/testerPending.ts";
import { acceptSupplement, loadSupplement, type Supplement } from "./api.ts";
import { AgreementCheckbox, TesterPageFrame, WizardField, WizardQuestion } from "./fields.tsx";
import {
  CONNECTION_FAILURE,
  RECORD_NOTE,
  TESTER_API_TEXT,
  TESTER_DATA_TEXT,
  TESTER_SUPPLEMENT_PATH,
  TESTER_SUPPLEMENT_VERSION,
  TESTER_TERMS_TEXT,
} from "./texts.ts";

/**
 * A reply without text has to fail, or the tester would be asked to accept an empty box. A missing
 * address or version is filled from the constants, and that version is then also the one sent with
 * the acceptance.
 */
async function fetchSupplement(): Promise<Supplement> {
  const reply = await loadSupplement();
  if (typeof reply?.html !== "string" || !reply.html) throw new Error("The agreement is empty.");
  return {
    html: reply.html,
    docUrl: reply.docUrl || TESTER_SUPPLEMENT_PATH,
    versionLabel: reply.versionLabel || TESTER_SUPPLEMENT_VERSION,
  };
}

/**
 * Turns a failed acceptance into the text below the form; useAction is given it for that.
 */
function acceptanceFailure(failure: unknown): string {
  // Trying again can't help here, because the page still holds the older text and would send the
  // same version and hash, so the message asks for a reload.
  if (failureStatus(failure) === 409) {
    return "The agreement was updated while this page was open. Reload to read the current version.";
  }
  const message = failureText(failure, CONNECTION_FAILURE);
  // A bare "Conflict" would tell the reader nothing, so it is replaced by a sentence; other
  // messages pass through.
  return message === "Conflict" ? "That didn't go through. Try again." : message;
}

export default function TesterAccept() {
  const navigate = useNavigate();
  const email = authStore((state) => state.user?.email);
  const [supplement, setSupplement] = useState<Supplement | "loading" | "failed">("loading");
  // Opens the fieldset around the whole form. It is only ever set to true, so scrolling up again
  // doesn't lock the form.
  const [scrolledToEnd, setScrolledToEnd] = useState(false);
  const [legalName, setLegalName] = useState("");
  const [discord, setDiscord] = useState("");
  const [ageConfirmed, setAgeConfirmed] = useState(false);
  const [termsAgreed, setTermsAgreed] = useState(false);
  const [dataAck, setDataAck] = useState(false);
  // Null means not answered yet, which is different from No: the form can't be sent until one of
  // the two chips was pressed.
  const [hasOwnApiKey, setHasOwnApiKey] = useState<boolean | null>(null);
  const [apiKeyAck, setApiKeyAck] = useState(false);
  const { busy, error, run } = useAction(acceptanceFailure);

  useEffect(() => {
    // A reply that comes after the page was left is dropped by this flag.
    let current = true;
    fetchSupplement().then(
      (loaded) => current && setSupplement(loaded),
      () => current && setSupplement("failed"),
    );
    return () => {
      current = false;
    };
  }, []);

  // The name needs two characters after trimming, so " A " isn't enough and "Al" is. The
  // acknowledgement of API charges counts only for those who use their own key: with No it isn't
  // asked for, with Yes it is required. The Discord name is optional and not looked at.
  const complete =
    scrolledToEnd &&
    legalName.trim().length >= 2 &&
    ageConfirmed &&
    termsAgreed &&
    dataAck &&
    hasOwnApiKey !== null &&
    (!hasOwnApiKey || apiKeyAck);

  const accept = async () => {
    // A disabled button is not the only guard: the conditions are checked again at the moment of
    // sending. The second check also narrows the type, so that the agreement's text and version
    // can be read below.
    if (!complete || typeof supplement === "string") return;
    // Sends the very sentences that were shown, along with the ticks, so the record holds what was
    // agreed to. The hash is made of the HTML as it was received, not of the part that bodyOf cuts
    // out for display. Without an own key both API fields are null, which keeps "not asked" apart
    // from "not agreed".
    await acceptSupplement({
      legalName: legalName.trim(),
      documentVersion: supplement.versionLabel,
      contentSha256: await sha256(supplement.html),
      consentText: TESTER_TERMS_TEXT,
      dataAckText: TESTER_DATA_TEXT,
      dataAck,
      apiAckText: hasOwnApiKey ? TESTER_API_TEXT : null,
      ageConfirmed,
      scrolledToEnd: true,
      hasOwnApiKey,
      apiKeyAck: hasOwnApiKey ? apiKeyAck : null,
      discordHandle: discord.trim() || null,
    });
    // Reached only when the acceptance went through. A failure is thrown out of this function
    // before this line, so the pending mark and the remembered path are still there for another
    // try.
    sessionStore.remove(TESTER_PENDING_KEY);
    // The sign-in page may have been opened for something, such as the desktop application.
    void navigate(takeNextPath(undefined));
  };

  const chooseKey = (own: boolean) => {
    setHasOwnApiKey(own);
    // The checkbox disappears with No, so its tick must not survive unseen: whoever changes back
    // to Yes has to agree again.
    if (!own) setApiKeyAck(false);
  };

  return (
    <TesterPageFrame>
      <header className="page-head">
        <p className="note">Step 2 of 2</p>
        <h1 className="title">Join the tester program</h1>
        <p className="lead">
          Testing pre-release Corvane needs a few commitments beyond the normal terms: keep what you see
          confidential, let us use your feedback, and cover your own API charges. Read it through, then accept
          below.
        </p>
        {email && <p className="note">Signing in as {email}</p>}
      </header>

      <SupplementBox supplement={supplement} onEnd={() => setScrolledToEnd(true)} />
      <p className={scrolledToEnd ? "note" : "note tester__unread"} role="status">
        {scrolledToEnd ? "You've reached the end." : "Scroll to the end to continue."}
      </p>

      <form onSubmit={onSubmit(() => run(accept))}>
        <fieldset className="tester__form" disabled={!scrolledToEnd}>
          <legend className="unseen">Your acceptance</legend>
          <WizardField
            id="ta-name"
            label="Full legal name"
            help="This is the name bound by the agreement."
            autoComplete="name"
            value={legalName}
            onChange={(event) => setLegalName(event.target.value)}
          />
          <WizardField
            id="ta-discord"
            label="Discord username"
            optional
            help="For the tester support channel."
            value={discord}
            onChange={(event) => setDiscord(event.target.value)}
          />
          <WizardQuestion id="ta-key" label="Will you use your own AI vendor API key?">
            {/* biome-ignore lint/a11y/useSemanticElements: the question that names the group stands outside it */}
            <div className="chips" role="group" aria-labelledby="ta-key-label">
              {[true, false].map((own) => (
                <button
                  key={String(own)}
                  className="chip"
                  type="button"
                  aria-pressed={hasOwnApiKey === own}
                  onClick={() => chooseKey(own)}
                >
                  {own ? "Yes" : "No"}
                </button>
              ))}
            </div>
          </WizardQuestion>
          <AgreementCheckbox id="ta-age" checked={ageConfirmed} onChange={setAgeConfirmed}>
            I am 18 or older.
            <small>
              Corvane itself is open from 13, but the tester program needs commitments a minor can't give.
            </small>
          </AgreementCheckbox>
          <AgreementCheckbox id="ta-terms" checked={termsAgreed} onChange={setTermsAgreed}>
            {TESTER_TERMS_TEXT}
          </AgreementCheckbox>
          <AgreementCheckbox id="ta-data" checked={dataAck} onChange={setDataAck}>
            {TESTER_DATA_TEXT}
          </AgreementCheckbox>
          {hasOwnApiKey && (
            <AgreementCheckbox id="ta-api" checked={apiKeyAck} onChange={setApiKeyAck}>
              {TESTER_API_TEXT}
            </AgreementCheckbox>
          )}
          <Button variant="send" type="submit" busy={busy && "Recording…"} disabled={!complete}>
            Accept and join
          </Button>
        </fieldset>
        <p className="note tester__record">{RECORD_NOTE} You'll get a copy by email.</p>
        {error && (
          <Notice kind="error" role="alert">
            {error}
          </Notice>
        )}
      </form>
    </TesterPageFrame>
  );
}

/**
 * Reduces a whole HTML document to what can stand inside a div:
 * "<html><body><p>Hi</p></body></html>" becomes "<p>Hi</p>". When the body comes out empty or
 * parsing throws, the text is used as it came, so the agreement doesn't vanish.
 */
function bodyOf(html: string): string {
  try {
    return new DOMParser().parseFromString(html, "text/html").body.innerHTML || html;
  } catch {
    return html;
  }
}

/**
 * Shows the agreement in a scrollable box and reports once when its end has come into view. The
 * mark for the end is an empty span after the text, and it exists only once the text is loaded, so
 * a loading or failed agreement can't open the form.
 */
function SupplementBox({
  supplement,
  onEnd,
}: {
  supplement: Supplement | "loading" | "failed";
  onEnd(): void;
}) {
  const box = useRef<HTMLElement>(null);
  const end = useRef<HTMLSpanElement>(null);
  const reached = useRef(onEnd);
  // The parent passes a new function at every render, for example at each letter typed into the
  // form. Kept in a ref, the latest one is called without being a dependency of the effect, which
  // would otherwise rebuild the observer each time.
  reached.current = onEnd;
  // Null while loading and after a failure. It is the same object from render to render
  // afterwards, so the effect below runs again only when the agreement itself changes.
  const loaded = typeof supplement === "string" ? null : supplement;

  useEffect(() => {
    // Effects run after the elements are in place, so with a loaded agreement the mark can be
    // found here.
    if (!loaded || !end.current) return;
    const observer = new IntersectionObserver(
      (entries) => {
        // An observer also reports right after it starts, usually with the mark still out of view,
        // and that report must not count. If the whole text fits into the box, the first report
        // already shows the mark, and no scrolling is needed.
        if (!entries.some((entry) => entry.isIntersecting)) return;
        reached.current();
        // One report is enough, since the parent never takes it back.
        observer.disconnect();
      },
      // A screen reader scrolls no further than to the last line that it reads, and the mark stands below that.
      { root: box.current, rootMargin: "0px 0px 32px", threshold: 0.9 },
    );
    observer.observe(end.current);
    // Stops the watch if the page is left before the end was reached; after a report it has no
    // further effect.
    return () => observer.disconnect();
  }, [loaded]);

  return (
    <div className="supplement">
      <header>
        <h2 className="heading">
          Tester Program Supplement {loaded?.versionLabel ?? TESTER_SUPPLEMENT_VERSION}
        </h2>
        <a href={loaded?.docUrl ?? TESTER_SUPPLEMENT_PATH} target="_blank" rel="noopener noreferrer">
          Open in new tab
        </a>
      </header>
      <section
        ref={box}
        className="supplement__text"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it has to be scrollable by keyboard
        tabIndex={0}
        aria-label="Tester Program Supplement, scrollable"
      >
        {supplement === "loading" && <LoadingState label="Loading the agreement…" />}
        {supplement === "failed" && (
          <p role="alert">The agreement could not be loaded. Reload the page to try again.</p>
        )}
        {loaded && (
          <>
            {/* biome-ignore lint/security/noDangerouslySetInnerHtml: the operator's own document, from its own service */}
            <div className="prose" dangerouslySetInnerHTML={{ __html: bodyOf(loaded.html) }} />
            <span ref={end} className="supplement__end" />
          </>
        )}
      </section>
    </div>
  );
}
