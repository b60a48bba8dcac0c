/** Takes a published item out of the marketplace, for its author and for administrators. */
import { InlineConfirm, useAction } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { authStore } from "../../../lib/stores/auth.ts";
import { withdrawItem } from "./api.ts";

export interface WithdrawButtonProps {
  slug: string;
  isOwn: boolean;
  /** False for a prompt: whoever saved it has no copy. */
  copiesStay?: boolean;
  onWithdrawn(): void;
}

export function WithdrawButton({ slug, isOwn, copiesStay = true, onWithdrawn }: WithdrawButtonProps) {
  const isAdmin = authStore((state) => state.user?.role === "admin");
  const { error, run } = useAction();
  if (!isOwn && !isAdmin) return null;
  return (
    <>
      <InlineConfirm
        small={false}
        variant="quiet"
        question={
          copiesStay
            ? "Its text is deleted here. Copies that were installed stay."
            : "Its text is deleted, and it leaves the lists of those who saved it."
        }
        confirmLabel="Withdraw"
        onConfirm={() => run(() => withdrawItem(slug).then(onWithdrawn))}
      >
        Withdraw
      </InlineConfirm>
      <ActionError text={error} />
    </>
  );
}
