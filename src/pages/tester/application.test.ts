/*
 * Checks the rules of the tester application without rendering the form. One complete set of
 * answers serves as the base, and each case changes only the fields it is about. The validators
 * are judged by the fields they name, and the request by the JSON it turns into. The last test
 * goes through the API client against a fake service.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { acceptSupplement } from "./api.ts";
import {
  EMPTY_APPLICATION,
  type TesterApplication,
  toSignupRequest,
  validateContactStep,
  validateEligibilityStep,
} from "./application.ts";

/**
 * Passes every check of the contact step. The spaces around email and name are deliberate, since a
 * later test expects them to be gone.
 */
const complete: TesterApplication = {
  ...EMPTY_APPLICATION,
  isAdult: true,
  sanctioned: false,
  email: " a@b.c ",
  legalName: " Mara Lindqvist ",
  agreed: true,
  dataAck: true,
  voluntaryAck: true,
  hasKey: "yes",
  apiAck: true,
  providers: ["OpenAI"],
  role: "Student",
};

it.each([
  [{}, []],
  [{ email: "a@b" }, ["email"]],
  [{ email: "a b@c.d" }, ["email"]],
  [{ legalName: " M " }, ["legalName"]],
  [{ apiAck: false }, ["apiAck"]],
  [{ hasKey: "no", apiAck: false }, []],
  [{ hasKey: null, agreed: false, dataAck: false }, ["agreed", "dataAck", "hasKey"]],
] as const)("with %j these answers are missing: %j", (change, missing) => {
  // Compares the order as well, so the expected names must follow the order of the checks.
  expect(Object.keys(validateContactStep({ ...complete, ...change }))).toEqual(missing);
});

it("asks for both answers of the first step", () => {
  expect(Object.keys(validateEligibilityStep(EMPTY_APPLICATION))).toEqual(["isAdult", "sanctioned"]);
});

it("sends trimmed answers, and leaves out what does not apply", () => {
  // The round trip through JSON drops undefined fields, as sending does.
  const sent = (answers: TesterApplication, withProfile: boolean) =>
    JSON.parse(JSON.stringify(toSignupRequest(answers, withProfile)));
  expect(sent(complete, true)).toMatchObject({
    email: "a@b.c",
    legalName: "Mara Lindqvist",
    apiKeyAck: true,
    providers: ["OpenAI"],
    roleDescription: "Student",
  });
  const skipped = sent({ ...complete, hasKey: "no" }, false);
  for (const field of ["phone", "apiKeyAck", "apiAckText", "providers", "roleDescription", "useCase"]) {
    expect(skipped).not.toHaveProperty(field);
  }
});

it("takes no agreement for accepted that the session's end has kept from the service", async () => {
  // The refresh is refused too, so the client can't renew the session and repeat the request.
  fakeService({ "POST /api/tester/accept": 401, "POST /v1/auth/refresh": 401 });
  onTestFinished(() => void vi.restoreAllMocks());
  // The page leads there once the session has ended, which a test's page can't.
  window.history.replaceState(null, "", "/login");
  await expect(acceptSupplement({})).rejects.toMatchObject({ code: "session_ended" });
});
