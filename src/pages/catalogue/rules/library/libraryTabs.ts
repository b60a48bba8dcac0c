/** The three lists of "My library". */
import type { LibraryKind } from "../api.ts";

/**
 * What a list needs to load, label and fill itself. The texts are shown to the user, while `value`
 * and `kinds` steer the code.
 */
export interface LibraryTab {
  /**
   * Identifies the tab in the switch, as the key of its list and in the name of its import draft.
   * Renaming one leaves text kept under the old name behind.
   */
  readonly value: string;
  /**
   * Also used in lower case inside sentences, such as "No rules yet", so it has to read well as a
   * plural noun.
   */
  readonly label: string;
  /** The first is the tab's own. */
  readonly kinds: readonly [LibraryKind, ...LibraryKind[]];
  readonly description: string;
  readonly helpText: string;
  readonly banner: string;
}

/**
 * The order within `kinds` counts. It is the order in which rows are shown, hard rules before soft
 * ones, and the first kind also picks the import skeleton, the marketplace filter and whether
 * "Create workflow" appears.
 */
export const LIBRARY_TABS: readonly LibraryTab[] = [
  {
    value: "rules",
    label: "Rules",
    kinds: ["policy", "guideline"],
    description:
      "Constraints that shape AI behavior. Hard rules (Policy) are enforced strictly. Soft rules (Guidelines) blend tone, style, and persona. Hard rules do not act in Corvane Desktop while a vendor or a local model is connected there.",
    helpText: "Rules constrain how AI behaves — hard rules block things; soft rules shape style.",
    banner:
      "Rules constrain AI behavior. Hard rules (Policy) are enforced strictly. Soft rules (Guidelines) shape tone and style.",
  },
  {
    value: "capability",
    label: "Capabilities",
    kinds: ["playbook"],
    description: "Invocable prompt + tool bundles you activate on demand — like /capability code-review.",
    helpText: 'Capabilities are invocable bundles you activate explicitly (formerly "Playbooks").',
    banner: "Capabilities are invocable bundles you activate on demand — like /capability code-review.",
  },
  {
    value: "workflow",
    label: "Workflows",
    kinds: ["strategy"],
    description:
      "Multi-step execution graphs — Generate × N + Critique + Rank, route by classifier, fanout/fanin. Begin a message with /capability and its name to start one.",
    helpText: 'Composable multi-step AI workflows (formerly "Strategies").',
    banner: "Composable multi-step AI workflows — compose generate, critique, rank, and route steps.",
  },
];
