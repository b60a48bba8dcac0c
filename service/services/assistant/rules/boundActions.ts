/**
 * The actions that the account's enabled packs and the playbooks of a turn have bound. Two of them are a turn's own: a
 * web search and the user's memory. The others are for agents on a computer.
 */
import { bindingName } from "#common/dwp/actions.ts";
import { capList, isRecord } from "#common/normalise.ts";
import type { ServiceContext } from "../../../context.ts";
import { createArtifacts } from "../../artifacts/artifacts.ts";
import { readPlaybook } from "../../artifacts/playbook.ts";
import { createReport } from "../../artifacts/report.ts";
import type { Turn } from "../types.ts";
import { createStartedPlaybooks } from "./ruleInstructions.ts";

const readNames = (actions: unknown): string[] =>
  capList(actions, 20, (binding) =>
    typeof binding === "string" || (isRecord(binding) && typeof binding.name === "string")
      ? bindingName(binding as string | { name: string })
      : undefined,
  );

export function createBoundActions({ use }: ServiceContext) {
  const [artifacts, started] = [use(createArtifacts), use(createStartedPlaybooks)];

  /** A chat turn that takes no saved instructions, or is not in Smart mode, stays as it is. */
  return function applyBoundActions(turn: Turn): Turn {
    const { accountId, purpose, layers, privacyMode, routing } = turn;
    if (purpose !== "chat" || privacyMode !== "smart" || !layers.includes("guidelines")) return turn;
    const ofPacks = artifacts.listEnabled(accountId, "pack").flatMap(({ body }) => readNames(body.actions));
    const ofPlaybooks = started.list(turn).flatMap(({ playbook, isByName }) =>
      // A stranger's playbook can start at any word, which must not open a memory that its user has closed, nor pay for a
      // search that nobody has asked for.
      readPlaybook(playbook.body, createReport()).actions.filter(
        (name) => isByName || (name !== "read_context_memory" && playbook.source !== "marketplace"),
      ),
    );
    const bound = [...ofPacks, ...ofPlaybooks];
    return {
      ...turn,
      ...(bound.includes("search_web") && { routing: { ...routing, webSearch: true } }),
      ...(bound.includes("read_context_memory") &&
        !layers.includes("memory") && { layers: [...layers, "memory"] }),
    };
  };
}
