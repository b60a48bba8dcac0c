/** Stands where somebody is invited by mail, and says where the mail is and who can follow its link. */
import { LocalMailNote } from "../../../components/LocalMailNote.tsx";
import { isOnThisComputer } from "../../../lib/thisComputer.ts";

export const InvitationNotes = () => (
  <>
    <LocalMailNote />
    {isOnThisComputer(location.origin) && (
      <p className="note">
        The invitation opens on this computer only: nobody elsewhere can reach this service until it has a
        public address. Its guide for operators, docs/operating.md, says how it gets one.
      </p>
    )}
  </>
);
