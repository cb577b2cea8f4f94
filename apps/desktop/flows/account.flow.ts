import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { type Cloud, startCloud } from "../../../tools/cloud/src/cloud.ts";
import { createAccountClient } from "../../../tools/cloud/src/testing/account-client.ts";
import { chromium as chromiumProgram, findProgram } from "../../../tools/system/packages.ts";
import { createAccountTokenBroker } from "../src/main/account/account-token-broker.ts";
import { createControlPlaneClient } from "../src/main/account/control-plane-client.ts";
import { type Operator, operatorOf } from "./support/cloud.ts";

let dataFolder: string;
let cloud: Cloud;
let operator: Operator;
let server: Server;
let browser: Browser;
let page: Page;

/** The main process's side: it asks the page for the bearer and hears who is signed in. */
const tokenRequests: string[] = [];
const reports: unknown[][] = [];
const broker = createAccountTokenBroker({
  request: (id) => {
    tokenRequests.push(id);
    page.evaluate(`askForToken(${JSON.stringify(id)})`);
    return true;
  },
});

beforeAll(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "account-flow-"));
  cloud = await startCloud({ accountPort: 0, controlPlanePort: 0, dataFolder });
  operator = operatorOf(cloud);
  server = await servePage();
  browser = await chromium.launch({
    executablePath: findProgram(chromiumProgram.programs) ?? "chromium",
  });
  page = await browser.newPage();
  await page.exposeFunction("signInInBrowser", signInInBrowser);
  await page.exposeFunction("answerToken", broker.resolve);
  await page.exposeFunction("report", (...args: unknown[]) => void reports.push(args));
  const key = `pk_live_${btoa(`${new URL(cloud.accountUrl).host}$`).replace(/=+$/, "")}`;
  // What the bridge script gives the page in the application's own window.
  await page.addInitScript(`
  window.api = {
    accountKey: "${key}",
    onAccountTokenRequest: (callback) => { window.askForToken = callback; return () => {}; },
    accountTokenResponse: (...args) => answerToken(...args),
    accountTokenChanged: (...args) => report("changed", ...args),
    accountSignedIn: (...args) => report("signed in", ...args),
    accountSignedOut: () => report("signed out"),
  };
  window.__clerk_internal_electron = {
    tokenCache: {
      getToken: async (key) => localStorage.getItem(key),
      saveToken: async (key, value) => localStorage.setItem(key, value),
    },
    oauthTransport: {
      getRedirectUrl: async () => "orvanta://renderer/",
      open: (url) => signInInBrowser(url),
    },
  }`);
  await page.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/?key=${key}`);
});

afterAll(async () => {
  await browser?.close();
  server?.close();
  await cloud?.close();
  await rm(dataFolder, { recursive: true, force: true });
});

afterEach(async () => {
  await operator.operate("PATCH", "/switches", { unknownAddressRefused: false });
  await step("signOut");
  await stateIs({ email: null });
});

test("a new address becomes an account with an organisation and a token", async () => {
  await stateIs({ isLoaded: true, email: null });
  expect(await step("signIn", "ada@example.test")).toBeNull();
  expect(await step("sendSignInCode")).toBeNull();
  expect(await step("enterSignInCode", "no code")).toBe("form_code_incorrect");
  expect(await step("enterSignInCode", await operator.mailedCode())).toBe(
    "sign_up_if_missing_transfer",
  );
  await stateIs({ isTransferable: true });
  expect(await step("transfer")).toBeNull();
  await stateIs({ signUp: "missing_requirements", missingFields: ["password"] });
  expect(await step("setPassword", "short")).toBe("form_password_length_too_short");
  expect(await step("setPassword", "long enough")).toBeNull();
  await stateIs({ signUp: "complete" });
  expect(await step("finishSignUp")).toBeNull();
  await stateIs({ email: "ada@example.test", organization: null });

  await step("createOrganization", "My crewlet");
  await stateIs({ organization: "My crewlet" });
  const identity = { sessionId: expect.any(String), orgId: expect.any(String) };
  await expect
    .poll(() => reports)
    .toContainEqual(["signed in", "ada@example.test", false, identity]);
});

test("the main process registers HQs with the bearer that it borrows from the page", async () => {
  await signInWithCode("hans@example.test");
  await step("createOrganization", "My crewlet");
  const client = createControlPlaneClient(cloud.controlPlaneUrl, broker.getToken);
  expect(await Promise.all([client.listGateways(), client.listSigners()])).toEqual([[], []]);
  expect(tokenRequests).toHaveLength(1);

  const register = (gatewayId: string) => client.createGateway({ gatewayId, publicKey: "key" });
  expect(await register("hq-1")).toMatchObject({ subdomain: "hq-1.relay.localhost" });
  await expect(register("hq-2")).rejects.toMatchObject({ reason: "trusted_device_required" });
  await operator.operate("POST", "/signers", { email: "hans@example.test" });
  const pending = await register("hq-2");
  if (pending.status !== "pending") throw new Error("The trusted phone was not asked");
  await operator.operate("POST", `/approvals/${pending.approvalId}`, { decision: "approved" });
  expect(await register("hq-2")).toMatchObject({ status: "registered" });
  expect(await client.listGateways()).toHaveLength(2);
});

test("a reloaded page is still signed in, and signs out", async () => {
  await signInWithCode("rita@example.test");
  await step("createOrganization", "My crewlet");
  await page.reload();
  await stateIs({ email: "rita@example.test", organization: "My crewlet" });
  await step("signOut");
  await stateIs({ email: null });
});

test("a known address signs in with its code", () => signInWithCode("kim@example.test"));

test("Google signs a known address in, and lets a new one set its password", async () => {
  await signUp("gus@example.test");
  browserAddress = "gus@example.test";
  await step("signInWithGoogle");
  await stateIs({ email: "gus@example.test" });
  await step("signOut");

  browserAddress = "bob@example.test";
  await step("signInWithGoogle");
  await stateIs({ email: null, missingFields: ["password"] });
  expect(await step("setPassword", "long enough")).toBeNull();
  expect(await step("finishSignUp")).toBeNull();
  await stateIs({ email: "bob@example.test" });
});

test("an address that is refused at once signs up by itself", async () => {
  await operator.operate("PATCH", "/switches", { unknownAddressRefused: true });
  expect(await step("signIn", "cleo@example.test")).toBe("form_identifier_not_found");
  expect(await step("signUp", "cleo@example.test")).toBeNull();
  expect(await step("sendSignUpCode")).toBeNull();
  expect(await step("enterSignUpCode", await operator.mailedCode())).toBeNull();
  expect(await step("setPassword", "long enough")).toBeNull();
  expect(await step("finishSignUp")).toBeNull();
  await stateIs({ email: "cleo@example.test" });
});

const signUp = (email: string) => createAccountClient(() => cloud).signUp(email);

/** An address whose account was made elsewhere. */
async function signInWithCode(email: string): Promise<void> {
  await signUp(email);
  expect(await step("signIn", email)).toBeNull();
  expect(await step("sendSignInCode")).toBeNull();
  expect(await step("enterSignInCode", await operator.mailedCode())).toBeNull();
  await stateIs({ signIn: "complete" });
  expect(await step("finishSignIn")).toBeNull();
  await stateIs({ email });
}

type Steps = Record<string, (...args: string[]) => unknown>;

function step(name: string, ...args: string[]): Promise<unknown> {
  return page.evaluate(
    ({ name, args }) => (globalThis as unknown as { steps?: Steps }).steps?.[name]?.(...args),
    { name, args },
  );
}

/** The SDK's resources reach the page a moment after a call has answered. */
async function stateIs(expected: object): Promise<void> {
  await expect.poll(() => step("state")).toMatchObject(expected);
}

let browserAddress = "";

async function signInInBrowser(url: string): Promise<{ callbackUrl: string | null }> {
  const body = new URLSearchParams({ email: browserAddress });
  const answer = await fetch(url, { method: "POST", body, redirect: "manual" });
  return { callbackUrl: answer.headers.get("location") };
}

async function servePage(): Promise<Server> {
  const input = join(import.meta.dirname, "../src/renderer/account/testing/account-steps.tsx");
  const bundle = await build({
    configFile: false,
    logLevel: "warn",
    build: { write: false, rolldownOptions: { input, output: { codeSplitting: false } } },
  });
  const script = "output" in bundle ? bundle.output[0].code : "";
  const served = createServer((request, response) => {
    const isScript = request.url === "/page.js";
    response.setHeader("content-type", isScript ? "text/javascript" : "text/html");
    response.end(
      isScript ? script : '<div id="root"></div><script type="module" src="/page.js"></script>',
    );
  });
  await new Promise<void>((resolve) => served.listen(0, "127.0.0.1", resolve));
  return served;
}
