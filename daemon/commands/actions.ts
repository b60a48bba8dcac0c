/** The actions that a user can start from the window. */
import { asRecord } from "#common/normalise.ts";
import { refuseCommand, requiredText } from "#node/commands.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";
import { needsConfirmation } from "../services/actions.ts";

export const actions = (({ actions }) => ({
  commands: defineCommands({
    LIST_BREL_ACTIONS: ({ vendor }) => ({
      actions: actions.all
        .filter((action) => vendor === undefined || action.vendor === vendor)
        .map((action) => {
          const { run: _, input: __, ...descriptor } = action;
          return { ...descriptor, requiresConfirmation: needsConfirmation(action) };
        }),
    }),
    async EXECUTE_BREL_ACTION(args, { signal }) {
      const action = actions.find(requiredText(args, "actionName", 128));
      if (!action) throw refuseCommand("ACTION_UNKNOWN", "This action is not available on this computer.");
      if (needsConfirmation(action) && args.confirmed !== true)
        throw refuseCommand(
          "SIDE_EFFECT_CONFIRMATION_REQUIRED",
          `"${action.name}" changes data on this computer (${action.sideEffects.join(", ")}) and needs your confirmation.`,
        );
      const output = await action.run(asRecord(args.input), signal);
      return { vendor: action.vendor, status: "completed", output };
    },
  }),
})) satisfies CreateCommandGroup;
