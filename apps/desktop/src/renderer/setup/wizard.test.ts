// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import type { SetupFacts } from "../../shared/setup.ts";
import { type FakeBridge, installFakeBridge } from "../testing/fake-bridge.ts";
import { EMPTY_FACTS, type SetupStep, type StepEnd } from "./setup-steps.ts";
import { createWizard, type Wizard } from "./wizard.ts";

const enrolled = { ...EMPTY_FACTS, signedIn: true, hqEnrolled: true };

let facts: SetupFacts;
let bridge: FakeBridge;
let wizard: Wizard;

const state = () => wizard.state.getState();
const end = (how: StepEnd, shown = state()) => wizard.end(how, shown);
/** The step, or any, is on screen. */
const shown = (step?: SetupStep) =>
  expect.poll(() => (step ? state().step === step : state().step), { interval: 1 }).toBeTruthy();
const saved = () => localStorage.getItem("zelk.setup.skipped");
const factReads = () => bridge.calls.filter(([method]) => method === "setupFacts").length;

async function enter(known: SetupFacts, skipped?: string, hasOrganization = true) {
  facts = known;
  if (skipped) localStorage.setItem("zelk.setup.skipped", skipped);
  wizard = createWizard();
  wizard.enter(() => hasOrganization);
  await shown();
}

beforeEach(() => {
  localStorage.clear();
  bridge = installFakeBridge({ setupFacts: async () => facts });
});

test.each<[string, Partial<SetupFacts>, string, SetupStep, SetupStep | null]>([
  ["nobody is signed in", {}, "[]", "account", null],
  ["there is no HQ", { signedIn: true }, "[]", "hq", null],
  ["a phone may follow", enrolled, "[]", "hq", "phone"],
  ["the phone was skipped", enrolled, '["phone"]', "hq", "provider"],
  ["the phone was skipped, with damaged storage", enrolled, "{", "hq", "phone"],
  ["all is there", { ...enrolled, phonePaired: true, hasCredential: true }, "[]", "hq", "done"],
  ["it was completed before", { ...enrolled, setupCompleted: true }, "[]", "hq", "done"],
])("it begins where something is open: %s", async (_, known, skipped, step, startTarget) => {
  await enter({ ...EMPTY_FACTS, ...known }, skipped);
  expect(state()).toMatchObject({ step, startTarget });
});

test("a sign-up that was left before its organisation was made goes on", async () => {
  await enter({ ...EMPTY_FACTS, signedIn: true }, "[]", false);
  expect(state().step).toBe("account");
  end("done");
  await shown("hq");
});

test("from the sign-in to the closing page", async () => {
  await enter(EMPTY_FACTS);
  // The main process may need a moment to learn of the sign-in.
  end("done");
  await shown("hq");
  expect(factReads()).toBe(4);

  end("done");
  const phone = state();
  end("skipped");
  end("skipped", phone);
  expect(state()).toMatchObject({ step: "provider", hqStarted: true });
  expect(saved()).toBe('["phone"]');
  end("done");
  expect(state()).toMatchObject({ step: "done", providerConnected: true });
  expect(saved()).toBeNull();
});

const makeNextHq = async () => {
  await enter({ ...EMPTY_FACTS, signedIn: true });
  end("done");
};
test.each([
  ["user", () => wizard.signedOut()],
  ["HQ", makeNextHq],
])("a phone that was allowed is asked for once, and again for the next %s", async (_, goOn) => {
  await enter({ ...enrolled, hasCredential: false });
  wizard.hqRuns();
  await shown("phone");
  end("done");
  await enter(enrolled);
  expect(state().startTarget).toBe("provider");
  await goOn();
  await enter(enrolled);
  expect(state().startTarget).toBe("phone");
});

test("once the HQ runs, new facts decide; without any the wizard goes where it was heading", async () => {
  await enter(enrolled, '["phone"]');
  facts = { ...enrolled, hasCredential: true };
  wizard.hqRuns();
  await shown();
  expect(bridge.calls.at(-1)).toEqual(["setupFacts", { afterHq: true }]);
  expect(state()).toMatchObject({ step: "done", startTarget: null });

  localStorage.clear();
  await enter(enrolled, '["phone"]');
  facts = EMPTY_FACTS;
  wizard.hqRuns();
  await shown();
  expect(state().step).toBe("provider");
});

test("a sign-out begins anew, and nothing from before it counts", async () => {
  await enter(enrolled, '["phone"]');
  wizard.hqRuns();
  await shown("provider");
  const provider = state();
  wizard.signedOut();
  end("done", provider);
  expect(state()).toMatchObject({ step: "account", signInEnded: 1, providerConnected: false });
  expect(saved()).toBeNull();

  // Another user's HQ has to start by itself.
  facts = { ...enrolled, phonePaired: true };
  wizard.userChanged();
  end("done");
  await shown();
  expect(state()).toMatchObject({ step: "hq", startTarget: "provider", signInEnded: 0 });
});

test("an answer that comes after a sign-out is dropped", async () => {
  await enter(EMPTY_FACTS);
  const late = Promise.withResolvers<SetupFacts>();
  installFakeBridge({ setupFacts: () => late.promise });
  end("done");
  wizard.signedOut();
  late.resolve(enrolled);
  await late.promise;
  expect(state().step).toBe("account");
});
