/** The plan that waits for the user's word, for whichever control wants to approve or cancel it. */
import { create } from "zustand";
import type { TurnPlan } from "../../../lib/chat/messages.ts";

interface Approval {
  plan: TurnPlan | null;
  approve(): void;
  cancel(): void;
}

const NOTHING_PENDING: Approval = { plan: null, approve() {}, cancel() {} };

export const planApprovalStore = create<
  Approval & { register(plan: TurnPlan, approve: () => void, cancel: () => void): void; clear(): void }
>()((set) => ({
  ...NOTHING_PENDING,
  register: (plan, approve, cancel) => set({ plan, approve, cancel }),
  clear: () => set(NOTHING_PENDING),
}));
