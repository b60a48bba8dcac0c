/** The shell lines that point a vendor's programs at the service's gateway. */
import { useState } from "react";
import { Link } from "react-router";
import { GATEWAY_PROGRAMS, type GatewayProgram, writeShellLine } from "#common/gatewayPrograms.ts";
import { Badge, Chip, CopyButton } from "#ui/index.ts";
import { isOnThisComputer } from "../../../lib/thisComputer.ts";
import { getApiOrigin } from "../parts/apiOrigin.ts";
import { SettingsCard } from "../parts/index.ts";

/**
 * Shows the shell line for a chosen program and offers it for copying. The choice is the only
 * state; the line is worked out anew at each render from the choice, the API origin and the key,
 * if one was passed. The chips come from the keys of GATEWAY_PROGRAMS, in the table's order, and
 * the cast restores the key type that Object.keys widens to string.
 */
const PROGRAMS = Object.keys(GATEWAY_PROGRAMS) as GatewayProgram[];

/** `newKey` is one that was made a moment ago, the only time that it is known: with it the line works as it stands. */
export function WireGatewaySection({ newKey }: { newKey?: string | undefined }) {
  const [chosen, setChosen] = useState<GatewayProgram>("anthropic");
  const origin = getApiOrigin();
  // Kept out of state on purpose of consistency: when `newKey` arrives or changes, the next render
  // writes it into the line with no effect to keep in step.
  const snippet = writeShellLine(chosen, origin, newKey);
  // The snippet serves as the copy button's key, so another line mounts a fresh button. Otherwise
  // "Copied" could still stand beside a line that was not copied. The sentence about the key
  // follows `newKey`, as the line does, and the Cursor note appears only when the origin is on
  // this computer.
  return (
    <SettingsCard
      title="Multi-Dialect Wire Gateway & Brel v0.1 Transpiler"
      actions={<Badge>Brel v0.1 + DWP-SIG-V2</Badge>}
      hint="Point Claude Code, Gemini CLI, Cursor, or any OpenAI/Anthropic/Gemini SDK directly at Corvane without code changes."
    >
      <div className="row">
        {PROGRAMS.map((program) => (
          <Chip key={program} checked={program === chosen} onClick={() => setChosen(program)}>
            {GATEWAY_PROGRAMS[program].label}
          </Chip>
        ))}
      </div>
      <div className="settings-snippet">
        <code className="settings-code">{snippet}</code>
        <CopyButton key={snippet} text={snippet} copiedLabel="Copied" copiedMs={1800} />
      </div>
      <p className="note">
        Run the line in the shell that starts the program.{" "}
        {newKey ? "It holds your new key." : "Put your key in the place of dw_<your_key>."}{" "}
        <Link className="link" to="/app/help/api-webhooks">
          How to set up each program
        </Link>
      </p>
      {isOnThisComputer(origin) && (
        <p className="note">
          Cursor asks from its own servers, which cannot reach this computer. It needs a public address.
        </p>
      )}
      <p className="note">
        <strong>What signed extensions can add:</strong> An installed extension package can add new
        command-line subcommands (<code>contributes.commands</code>), new Inspector panels (
        <code>contributes.panels</code>), and new tools available to any connected AI model (
        <code>contributes.tools</code>). This service loads no extensions yet.
      </p>
    </SettingsCard>
  );
}
