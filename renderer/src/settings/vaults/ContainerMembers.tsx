/** The people who may open a container. */
import { useState } from "react";
import { Button, useAction, useLoad } from "#ui/index.ts";
import { vaultBridge } from "../../lib/bridge/index.ts";
import { FailureLine } from "../../lib/failureLine.tsx";
import { describeMemberPolicy } from "./memberPolicy.ts";
import { PolicyEditor } from "./PolicyEditor.tsx";

/**
 * Lists the members and lets at most one editor be open. Removing a member runs through this
 * component's own action, whereas saving a policy runs through the action inside PolicyEditor, so
 * a failed save is reported in the editor and a failed removal at the top of the list.
 */
export function ContainerMembers({ vaultId, name }: { vaultId: string; name: string }) {
  // The key ties the list to its vault, since the loader closes over vaultId and a new function
  // alone says nothing about which vault is meant.
  const list = useLoad(() => vaultBridge.listMembers(vaultId), { key: vaultId });
  const { reload } = list;
  // Holds the memberId of the open editor, or undefined for none. A single value means that
  // opening one member closes another, and pressing the same button again closes it.
  const [editing, setEditing] = useState<string>();
  const { busy, error, run } = useAction();

  const remove = (memberId: string) =>
    void run(async () => {
      // Awaited before the reload, so the list is read after the removal has gone through. If it
      // fails, the reload is skipped.
      await vaultBridge.removeMember(vaultId, memberId);
      await reload();
    });

  return (
    <section className="container-members" aria-label={`People with access to ${name}`}>
      <h4 className="heading">People with access</h4>
      <FailureLine action={error} load={list} />
      <ul className="ruled-list">
        {(list.error ? [] : list.data)?.map((member) => (
          <li key={member.memberId}>
            <div>
              <strong>{member.isYou ? "You" : member.memberId}</strong>
              <small>
                {describeMemberPolicy(member)} · {member.devices.map(({ label }) => label).join(", ")}
              </small>
            </div>
            {!member.isYou && (
              <div className="ruled-list__actions">
                <Button
                  variant="quiet"
                  small
                  aria-expanded={editing === member.memberId}
                  onClick={() =>
                    setEditing((open) => (open === member.memberId ? undefined : member.memberId))
                  }
                >
                  Change access
                </Button>
                <Button variant="quiet" small disabled={busy} onClick={() => remove(member.memberId)}>
                  Remove from container
                </Button>
              </div>
            )}
            {editing === member.memberId && (
              <PolicyEditor
                memberId={member.memberId}
                policy={member}
                onSave={async (policy) => {
                  // A rejection here leaves the function before the editor closes, so the entries
                  // stay in the form and the error appears beside them.
                  await vaultBridge.setMemberPolicy(vaultId, policy);
                  // Closes the editor as soon as the policy is stored, without waiting for the
                  // list. PolicyEditor reads its policy only when it mounts, so it has to be
                  // mounted anew to take up the reloaded values.
                  setEditing(undefined);
                  await reload();
                }}
              />
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}
