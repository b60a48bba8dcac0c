/** Makes a public page of an answer that several models gave. */
import { useState } from "react";
import { createPortal } from "react-dom";
import { withRewrite } from "#common/chat/messageText.ts";
import { AlertLine, Button, copyText, portalRoot, useAction, useConfirmDialog } from "#ui/index.ts";
import type { PrivacyMode } from "../../../lib/api/privacyMode.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { outboundText } from "../../../lib/chat/outbound.ts";
import {
  pseudonymizeByPattern,
  type ReversalMap,
  redactLocallyFailClosed,
} from "../../../lib/chat/privacy/pseudonymize.ts";
import { fetchCode } from "../../../lib/lazyPage.ts";
import { warnOfLocalLink } from "../../../lib/thisComputer.ts";
import { createReceipt } from "./api.ts";

/**
 * allMessages is needed beyond the shared answer: it decides the strictest privacy mode, and its
 * texts are searched for details to hide. Without a prompt the receipt is headed "Shared answer".
 */
export interface ShareReceiptProps {
  msg: ChatMessage;
  prompt: ChatMessage | undefined;
  allMessages: readonly ChatMessage[];
  privacyMode: PrivacyMode;
}

/** A private turn stays private after the composer has been switched back, also where a later answer repeats it. */
function strictestMode({ allMessages, privacyMode }: ShareReceiptProps): PrivacyMode {
  const modes = [privacyMode, ...allMessages.map(({ _privacy }) => _privacy)];
  // The search order is the ranking: private beats incognito, and smart is left when neither
  // occurs. With the composer on "smart", one earlier "incognito" turn gives "incognito", and a
  // "private" turn besides gives "private".
  return (["private", "incognito"] as const).find((mode) => modes.includes(mode)) ?? "smart";
}

/**
 * Works in two passes. The first redacts each text by itself and collects what was found, the
 * second hides all of these finds in all texts.
 */
async function buildReceipt({ msg, prompt, allMessages }: ShareReceiptProps, mode: PrivacyMode) {
  // The service finds no names. Those that this device kept from the vendor must not become public either.
  const redact = mode === "private" ? redactLocallyFailClosed : pseudonymizeByPattern;
  // One map is shared by all calls of protect, so a value found in one message can be hidden in
  // another where nothing marks it as private.
  const reversalMap: ReversalMap = new Map();
  const protect = async (text: string) => (await redact(text, { reversalMap })).pseudonymized;
  // The text prepared for sending in private mode is preferred. Only a message without one is
  // redacted here.
  const textOf = (message: ChatMessage) => outboundText(message, "private") ?? protect(message.content);
  const responses = msg.council_responses ?? [];
  // Question, answer, then the responses in their order. The destructuring below relies on it, so
  // a response without content gets a placeholder rather than being dropped, which would shift the
  // later ones to the wrong vendor.
  const texts = [
    (prompt && (await textOf(prompt))) || "Shared answer",
    withRewrite(await textOf(msg), msg._rewritten && (await protect(msg._rewritten))),
    ...(await Promise.all(responses.map(({ content }) => (content ? protect(content) : "(no content)")))),
  ];
  // An answer may repeat a detail that only another message gives away, as "My password: …" does.
  for (const { content } of allMessages) await protect(content);
  // This must follow the loop above, as the map is complete only once every message has gone
  // through protect.
  const { hideKnown } = await fetchCode(() => import("#common/redaction/knownValues.ts"));
  const found = Array.from(reversalMap, ([token, value]) => ({ label: "", token, value }));
  const [question = "", answer = "", ...contents] = hideKnown(texts, found);
  // Any mode but "debate" is sent as "council". The public share is marked as confirmed for the
  // private modes, which get here only after the user agreed in the dialog.
  return {
    mode: msg.mode === "debate" ? ("debate" as const) : ("council" as const),
    session_id: msg.session_id,
    privacy_mode: mode,
    confirm_public_share: mode !== "smart",
    prompt: question,
    synthesized_answer: answer,
    council_responses: responses.map(({ vendor, model }, at) => ({
      vendor: vendor || "model",
      model,
      content: contents[at] ?? "",
    })),
  };
}

export function ShareReceiptButton(props: ShareReceiptProps) {
  // The link is kept with the rewrite it was made from, so a later rewrite can be told from the
  // shared one.
  const [shared, setShared] = useState<{ link: string; rewritten: string | undefined }>();
  const [confirm, question] = useConfirmDialog();
  const { busy, error, run } = useAction();

  const share = async () => {
    // The mode is worked out once, so the dialog's wording and the receipt's redaction follow the
    // same one.
    const mode = strictestMode(props);
    const allowed =
      mode === "smart" ||
      (await confirm({
        title: "Create a public link?",
        message: `This chat is in a private mode. Anyone with the link can read the question and the answers, without contact details${mode === "private" ? ", names" : ""} and secrets.`,
        confirmLabel: "Create public link",
      }));
    if (!allowed) return;
    await run(async () => {
      // The receipt is built inside the action as well: if redaction throws, the request is never
      // sent and the error line appears.
      const { share_id } = await createReceipt(await buildReceipt(props, mode));
      const address = `${location.origin}/shared/${encodeURIComponent(share_id)}`;
      // These are the props the receipt was built from. If a rewrite arrives during the request,
      // the values differ and the button is offered again.
      setShared({ link: address, rewritten: props.msg._rewritten });
      // Copying may be refused by the browser. The link is on screen anyway, so a failure is
      // dropped.
      void copyText(address).catch(() => {});
    }, "Could not create the share link.");
  };

  // The page that was shared lacks a later rewrite.
  if (shared && shared.rewritten === props.msg._rewritten) {
    const { link } = shared;
    return (
      <p className="note reply-text" role="status">
        Public link (copied when your browser allows it):{" "}
        <a href={link} target="_blank" rel="noopener noreferrer">
          {link}
        </a>{" "}
        {warnOfLocalLink(link)}
      </p>
    );
  }
  return (
    <div className="reply__share">
      <Button small busy={busy && "Creating link..."} onClick={share}>
        Share answer receipt
      </Button>
      {error && <AlertLine>{error}</AlertLine>}
      {question && createPortal(question, portalRoot())}
    </div>
  );
}
