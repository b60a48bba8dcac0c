/** Clicks a control once it is there. */
import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";

export const press = async (name: string | RegExp, role = "button") =>
  userEvent.click(await screen.findByRole(role, { name }));
