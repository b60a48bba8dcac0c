/** The people who ask for access to this service, and the parents of children, for the operator's yes. */
import { Check } from "lucide-react";
import { type FormEvent, useState } from "react";
import type { AccessRequest } from "#common/api/admin/access.ts";
import {
  AlertLine,
  Button,
  PaneEmptyState,
  SvgIcon,
  TextField,
  useAction,
  useConfirmDialog,
  useLoad,
} from "#ui/index.ts";
import { ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { useSiteConfig } from "../../lib/useSiteConfig.ts";
import {
  acceptConsent,
  approveAccess,
  declineAccess,
  declineAccessUntil,
  loadAccessRequests,
} from "./api.ts";

/**
 * Shows the open requests for access and lets the operator decide them singly or decline them
 * together. A row sends its decision by email address and, once that has succeeded, the page
 * filters that address out of the loaded list. Declining all reloads the list instead, since
 * requests may have come in meanwhile. The form for a parent's consent stands outside the loaded
 * list, so it can be used while the list is loading or has failed.
 */
function RequestRow({ request, onDecided }: { request: AccessRequest; onDecided(): void }) {
  const decision = useAction();
  // Both buttons of the row go through this one action, so a failure of either shows in the same
  // line. onDecided is chained behind the request: if that is rejected, the row stays and can be
  // tried again.
  const decide = (send: (email: string) => Promise<unknown>) =>
    decision.run(() => send(request.email).then(onDecided));
  return (
    <li>
      <div className="report__head">
        <div>
          <p>
            <strong>{request.name}</strong>
          </p>
          <p className="note">{`${request.email} · ${new Date(request.asked_at).toLocaleDateString("en")}`}</p>
        </div>
        <div className="row">
          <Button small aria-label={`Let ${request.email} in`} onClick={() => decide(approveAccess)}>
            Let in
          </Button>
          <Button
            variant="danger"
            small
            aria-label={`Decline ${request.email}`}
            onClick={() => decide(declineAccess)}
          >
            Decline
          </Button>
        </div>
      </div>
      {decision.error && <AlertLine>{decision.error}</AlertLine>}
    </li>
  );
}

/**
 * Exchanges a code for the address it belongs to. The service answers with the email, which is all
 * the form shows of the account.
 */
function ParentalConsentForm() {
  const [code, setCode] = useState("");
  const [allowed, setAllowed] = useState("");
  const consent = useAction();
  const submit = (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    // The earlier confirmation goes first. Otherwise a second code that fails would show its error
    // beside the address allowed by the first.
    setAllowed("");
    void consent.run(async () => {
      // The code is trimmed because copied text often brings spaces along. The field is emptied
      // only after the service has accepted the code, so a mistyped one stays there to be
      // corrected.
      setAllowed((await acceptConsent(code.trim())).email);
      setCode("");
    });
  };
  return (
    <ReportSection
      title="A parent’s consent"
      note="Children under 13 get a code when they register, which is good for 30 minutes. Once their parent agrees, enter it here."
    >
      <form className="report-form" onSubmit={submit}>
        <TextField
          label="Code"
          required
          autoComplete="off"
          value={code}
          error={consent.error}
          onChange={(event) => setCode(event.target.value)}
        />
        <Button type="submit" busy={consent.busy && "Checking…"}>
          Allow the account
        </Button>
      </form>
      {allowed && <p role="status">{allowed} can register now.</p>}
    </ReportSection>
  );
}

/** Declines what stands in the list, and none that has come since. */
function DeclineAll({ requests, onDecided }: { requests: readonly AccessRequest[]; onDecided(): void }) {
  // The hook gives the function that asks and the element that shows the question. The element has
  // to be rendered below.
  const [confirm, question] = useConfirmDialog();
  const decision = useAction();
  // The newest time of asking in the list is the bound up to which requests are declined. Sorting
  // as text gives the order of time while all stamps share one format: of 2025-03-01T09:00:00Z and
  // 2025-03-02T08:00:00Z the second is taken. The sort works on the array that map has made, so
  // the list keeps its order.
  const latest =
    requests
      .map(({ asked_at }) => asked_at)
      .sort()
      .at(-1) ?? "";
  const declineAll = async () => {
    const isSure = await confirm({
      title: `Decline all ${requests.length} requests?`,
      message: "They hear nothing of it, and can ask again.",
      confirmLabel: "Decline all",
    });
    // Nothing is sent without a yes. The bound is the one from the render in which the button was
    // pressed, even if the list changes while the question is open.
    if (isSure) await decision.run(() => declineAccessUntil(latest).then(onDecided));
  };
  return (
    <div className="row">
      <Button variant="danger" small busy={decision.busy && "Declining…"} onClick={declineAll}>
        Decline all
      </Button>
      {decision.error && <AlertLine>{decision.error}</AlertLine>}
      {question}
    </div>
  );
}

/**
 * The email is both the React key of a row and what the filter compares, so the list relies on one
 * request for each address. The button that declines all appears from two requests on.
 */
export default function AccessRequests() {
  const requests = useLoad(loadAccessRequests);
  // Only "logged" selects the text about the log. Any other value, undefined included, gives the
  // one that speaks of a mail.
  const { mails } = useSiteConfig();
  return (
    <ReportPage
      title="Access Requests"
      lead={
        mails === "logged"
          ? "This service sends no mail. Give who you let in the link to register, which stands in its log."
          : "Who you let in gets a mail and can then create an account. Who you decline hears nothing."
      }
    >
      <ReportState of={requests} loading="Loading requests…">
        {(items) =>
          items.length === 0 ? (
            <PaneEmptyState icon={<SvgIcon of={Check} />} text="Nobody waits for an answer." />
          ) : (
            <>
              {items.length > 1 && <DeclineAll requests={items} onDecided={requests.reload} />}
              <ul className="report-list">
                {items.map((request) => (
                  <RequestRow
                    key={request.email}
                    request={request}
                    onDecided={() =>
                      requests.setData((all) => all.filter(({ email }) => email !== request.email))
                    }
                  />
                ))}
              </ul>
            </>
          )
        }
      </ReportState>
      <ParentalConsentForm />
    </ReportPage>
  );
}
