/** Who is signed in, with the way to their settings and out. */
import { ChevronsUpDown } from "lucide-react";
import { useNavigate } from "react-router";
import { Avatar, MenuItem, SvgIcon, useConfirmDialog } from "#ui/index.ts";
import { isOnline } from "../../lib/api/connection.ts";
import { forgetSignOut } from "../../lib/api/endSession.ts";
import { listOutbox } from "../../lib/history/outbox.ts";
import { accountNav } from "../../lib/navigation/sections.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { finishSaving, losesAnswers, signOutByHand } from "../../lib/signOut.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { SidebarMenu } from "./SidebarMenu.tsx";

/**
 * Asked when the browser is offline and the outbox still holds something.
 */
const UNSAVED = {
  title: "Sign out without a connection?",
  message:
    "What you asked last is not saved yet, and would be gone with its answer. Once there is a connection, it is saved by itself.",
  confirmLabel: "Sign out",
};

/**
 * Asked when there is a connection, but losesAnswers still reports answers that would be lost.
 */
const UNSAVABLE = {
  title: "Sign out before all is saved?",
  message: "Your latest answers could not be saved yet, and would be gone. This browser keeps trying.",
  confirmLabel: "Sign out",
};

/**
 * The trigger shows name and mode, and the entries follow the mode at once, since both come from
 * the same showAdvanced. The question about unsaved work is rendered beside the menu and not
 * within it, so it can stand after the menu has closed.
 */
export function AccountMenu({ onNavigate }: { onNavigate(): void }) {
  const navigate = useNavigate();
  const user = authStore((state) => state.user);
  const { showAdvanced, setShowAdvanced } = useUserMode();
  const [confirm, question] = useConfirmDialog();
  // The || also passes over empty strings, not just missing values. Of an email, the part before
  // the @ is taken.
  const name = user?.display_name || user?.name || user?.email?.split("@")[0] || "Account";
  const mode = showAdvanced ? "Advanced" : "Simple";
  const signOut = async () => {
    // Saving comes first, as it may leave nothing to warn about. A false result ends the sign-out
    // here.
    if (!(await finishSaving())) return;
    // Becomes one of the two questions, or false when nothing would be lost. Offline, an outbox
    // that cannot be read counts as empty, so no question is asked.
    const warning = isOnline()
      ? (await losesAnswers()) && UNSAVABLE
      : (await listOutbox().catch(() => [])).length > 0 && UNSAVED;
    if (warning) {
      // Else a page that is left while the question stands would count as signed out.
      forgetSignOut();
      // Declining returns before anything is ended, and the user stays on the page.
      if (!(await confirm(warning))) return;
    }
    // Not awaited, so the page changes without waiting for the sign-out to finish. With replace,
    // the back button does not lead to the entry that was just left.
    void signOutByHand();
    void navigate("/", { replace: true });
  };
  return (
    <>
      <SidebarMenu
        label="Account"
        triggerLabel={`Account menu: ${name}, ${mode}`}
        triggerClass="sidebar__account"
        side="top"
        onNavigate={onNavigate}
        face={
          <>
            <Avatar name={name} initials={[...name][0]?.toUpperCase() ?? ""} />
            <span>
              <strong>{name}</strong> <small>{mode}</small>
            </span>
            <SvgIcon of={ChevronsUpDown} small />
          </>
        }
      >
        {({ close, goTo }) => (
          <>
            <MenuItem
              role="menuitemcheckbox"
              aria-checked={showAdvanced}
              title="Advanced features"
              end={showAdvanced ? "On" : "Off"}
              onPick={() => setShowAdvanced(!showAdvanced)}
            />
            <hr />
            {accountNav(showAdvanced).map(({ label, to }) => (
              <MenuItem key={to} title={label} onPick={() => goTo(to)} />
            ))}
            {/* The workspace switcher leads there too, but only once there is a team. */}
            {showAdvanced && <MenuItem title="Team" onPick={() => goTo("/app/team")} />}
            {showAdvanced && user?.isAdmin && (
              <MenuItem title="Audit log" onPick={() => goTo("/app/admin/audit-log")} />
            )}
            <hr />
            <MenuItem
              title="Sign out"
              onPick={() => {
                // signOut may have to wait for saving and for an answer, so the menu is closed
                // before it starts.
                close();
                void signOut();
              }}
            />
          </>
        )}
      </SidebarMenu>
      {question}
    </>
  );
}
