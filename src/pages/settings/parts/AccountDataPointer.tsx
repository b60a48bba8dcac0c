/** Leads to the export and the deletion of the account. */
import { Link } from "react-router";

export function AccountDataPointer() {
  return (
    <p className="note">
      Export your data or delete your account in{" "}
      <Link to="/app/settings/about">Privacy and data → Your data</Link>.
    </p>
  );
}
