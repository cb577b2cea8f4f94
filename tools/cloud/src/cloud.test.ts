import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { get, type IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { type Cloud, startCloud } from "./cloud.ts";
import { createAccountClient } from "./testing/account-client.ts";

let dataFolder: string;
let cloud: Cloud;
let clock: number;

const start = () =>
  startCloud({ accountPort: 0, controlPlanePort: 0, dataFolder, now: () => clock });

beforeEach(async () => {
  dataFolder = await mkdtemp(join(tmpdir(), "cloud-"));
  clock = Date.now();
  cloud = await start();
});

afterEach(async () => {
  await cloud.close();
  await rm(dataFolder, { recursive: true });
});

describe("the account service", () => {
  test("takes no code any more after five wrong ones", async () => {
    const client = createAccountClient(() => cloud);
    const email = "eve@example.test";
    const signIn = await client.post("/client/sign_ins", {
      identifier: email,
      sign_up_if_missing: "true",
    });
    const path = `/client/sign_ins/${signIn.response.id}`;
    const answerTo = (code: string) => client.post(`${path}/attempt_first_factor`, { code });
    const refusal = (code: string) => ({ errors: [{ code }] });
    await client.post(`${path}/prepare_first_factor`, {});
    for (let wrong = 1; wrong <= 5; wrong += 1) {
      expect(await answerTo("none")).toMatchObject(refusal("form_code_incorrect"));
    }
    const late = await answerTo(await client.mailedCode(email));
    expect(late).toMatchObject(refusal("verification_failed"));
    await client.post(`${path}/prepare_first_factor`, {});
    const next = await answerTo(await client.mailedCode(email));
    expect(next).toMatchObject(refusal("sign_up_if_missing_transfer"));
  });

  test("turns a new address into an account, once code and password are good", async () => {
    const client = createAccountClient(() => cloud);
    const signIn = await client.post("/client/sign_ins", {
      identifier: "ada@example.test",
      sign_up_if_missing: "true",
    });
    await client.post(`/client/sign_ins/${signIn.response.id}/prepare_first_factor`, {});
    const code = await client.mailedCode("ada@example.test");
    const attempt = `/client/sign_ins/${signIn.response.id}/attempt_first_factor`;

    const wrong = code === "000000" ? "000001" : "000000";
    expect(await client.post(attempt, { code: wrong })).toMatchObject({
      errors: [{ code: "form_code_incorrect" }],
    });
    expect(await client.post(attempt, { code })).toMatchObject({
      errors: [{ code: "sign_up_if_missing_transfer" }],
      meta: { client: { sign_in: { first_factor_verification: { status: "transferable" } } } },
    });

    const signUp = await client.post("/client/sign_ups", { transfer: "true" });
    expect(signUp.response).toMatchObject({
      email_address: "ada@example.test",
      status: "missing_requirements",
      missing_fields: ["password"],
    });
    const change = `/client/sign_ups/${signUp.response.id}?_method=PATCH`;
    expect(await client.post(change, { password: "short" })).toMatchObject({
      errors: [{ code: "form_password_length_too_short" }],
    });
    expect(await client.post(change, { password: "long enough" })).toMatchObject({
      response: { status: "complete" },
      client: {
        sessions: [{ user: { email_addresses: [{ email_address: "ada@example.test" }] } }],
      },
    });
  });

  test("keeps the sign-in over a restart and ends it on request", async () => {
    const client = createAccountClient(() => cloud);
    const session = await client.signUp("ada@example.test");
    await cloud.close();
    cloud = await start();
    expect((await client.get("/client")).response.sessions).toMatchObject([{ id: session.id }]);

    await operate("DELETE", `/sessions/${session.id}`);
    expect(await client.post(`/client/sessions/${session.id}/tokens`, {})).toMatchObject({
      errors: [{ code: "authentication_invalid" }],
    });
  });

  test("signs in with Google only for the client that began, and once", async () => {
    await signUp("ada@example.test");
    const client = createAccountClient(() => cloud);
    const { response: signIn } = await client.post("/client/sign_ins", {
      strategy: "oauth_google",
      redirect_url: "orvanta://renderer/",
    });
    const browser = await fetch(
      signIn.first_factor_verification.external_verification_redirect_url,
      {
        method: "POST",
        body: new URLSearchParams({ email: "ada@example.test" }),
        redirect: "manual",
      },
    );
    const back = new URL(browser.headers.get("location") ?? "");
    expect(back.protocol).toBe("orvanta:");

    const unproven = await client.get(`/client/sign_ins/${signIn.id}`);
    expect(unproven.response.status).toBe("needs_identifier");
    const proven = await client.get(`/client/sign_ins/${signIn.id}${back.search}`);
    expect(proven).toMatchObject({ response: { status: "complete" }, client: { sessions: [{}] } });
  });
});

describe("the control plane", () => {
  test("takes only a bearer that the account service signed and that is still good", async () => {
    const { bearer } = await signUp("ada@example.test");
    const [header, payload, signature] = bearer.split(".");
    const claims = JSON.parse(Buffer.from(payload ?? "", "base64url").toString());
    const forged = Buffer.from(JSON.stringify({ ...claims, exp: claims.exp + 1e6 }));

    expect((await callControlPlane(bearer, "GET", "/gateways")).status).toBe(200);
    expect((await callControlPlane("", "GET", "/gateways")).status).toBe(401);
    const forgedBearer = `${header}.${forged.toString("base64url")}.${signature}`;
    expect((await callControlPlane(forgedBearer, "GET", "/gateways")).status).toBe(401);
    clock += 61_000;
    expect((await callControlPlane(bearer, "GET", "/gateways")).status).toBe(401);
  });

  test("registers the first HQ at once and further ones through the trusted phone", async () => {
    const { bearer } = await signUp("ada@example.test");
    const register = (gatewayId: string, token = bearer) =>
      callControlPlane(token, "POST", "/gateways", { gatewayId, publicKey: `key of ${gatewayId}` });

    const first = await register("hq-1");
    expect(first).toMatchObject({ status: 200, body: { gatewayId: "hq-1" } });
    expect(await register("hq-1")).toEqual(first);
    expect(await register("hq-2")).toEqual({
      status: 403,
      body: { error: "trusted_device_required" },
    });

    await operate("POST", "/signers", { email: "ada@example.test" });
    const pending = await register("hq-2");
    expect(pending.body).toMatchObject({
      status: "pending",
      fingerprint: createHash("sha256").update("key of hq-2").digest("hex").slice(0, 16),
    });
    expect(await register("hq-2")).toEqual(pending);
    await operate("POST", `/approvals/${pending.body.approvalId}`, { decision: "approved" });
    expect((await register("hq-2")).body).toMatchObject({ subdomain: "hq-2.relay.localhost" });

    const declined = await register("hq-3");
    await operate("POST", `/approvals/${declined.body.approvalId}`, { decision: "declined" });
    expect(await register("hq-3")).toEqual({ status: 403, body: { error: "approval_denied" } });

    const other = await signUp("bob@example.test");
    expect((await register("hq-1", other.bearer)).status).toBe(409);
  });

  test("lets a silent service's caller go on once it answers again", async () => {
    await operate("PATCH", "/switches", { controlPlaneSilent: true });
    const waiting = fetch(`${cloud.controlPlaneUrl}/health`).catch(() => "dropped");
    const waited = new Promise((resolve) => setTimeout(resolve, 100, "no answer"));
    expect(await Promise.race([waiting, waited])).toBe("no answer");
    await operate("PATCH", "/switches", { controlPlaneSilent: false });
    expect(await waiting).toBe("dropped");
    expect((await fetch(`${cloud.controlPlaneUrl}/health`)).status).toBe(200);
  });
});

test("an AI sign-in gives its tokens only for the verifier of the one who began it", async () => {
  const signIn = async () => {
    const verifier = "a verifier";
    const query = new URLSearchParams({
      client_id: "orvanta",
      redirect_uri: "http://localhost:1455/auth/callback",
      code_challenge: createHash("sha256").update(verifier).digest("base64url"),
      code_challenge_method: "S256",
      state: "the state",
    });
    const answer = await fetch(`${cloud.accountUrl}/codex/oauth/authorize?${query}`, {
      method: "POST",
      redirect: "manual",
    });
    const back = new URL(answer.headers.get("location") ?? "");
    expect(back.searchParams.get("state")).toBe("the state");
    return { code: back.searchParams.get("code") ?? "", verifier };
  };
  const exchange = async (code: string, verifier: string) => {
    const answer = await fetch(`${cloud.accountUrl}/codex/oauth/token`, {
      method: "POST",
      body: new URLSearchParams({
        grant_type: "authorization_code",
        client_id: "orvanta",
        redirect_uri: "http://localhost:1455/auth/callback",
        code,
        code_verifier: verifier,
      }),
    });
    return answer.json();
  };

  const good = await signIn();
  expect(await exchange(good.code, good.verifier)).toHaveProperty("refresh_token");
  expect(await exchange(good.code, good.verifier)).toMatchObject({ error: "invalid_grant" });
  const stolen = await signIn();
  expect(await exchange(stolen.code, "another verifier")).toMatchObject({ error: "invalid_grant" });
});

test("the operator's page is found by its key, names no other, and answers no other name", async () => {
  const { bearer } = await signUp("ada@example.test");
  await callControlPlane(bearer, "POST", "/gateways", { gatewayId: "hq-1", publicKey: "key" });
  expect((await fetch(`${cloud.accountUrl}/operator`)).status).toBe(404);
  const seen = await (await fetch(`${cloud.operatorUrl}operator`)).text();
  expect(seen).toContain("hq-1");
  expect(seen).not.toMatch(/token|credential/i);

  const { port, pathname: path } = new URL(cloud.operatorUrl);
  const asked = get({ port, host: "127.0.0.1", path, headers: { host: "evil.test" } });
  const [answer] = (await once(asked, "response")) as [IncomingMessage];
  expect(answer.resume().statusCode).toBe(400);
});

const signUp = (email: string) => createAccountClient(() => cloud).signUp(email);

async function operate(method: string, path: string, body: object = {}) {
  const answer = await fetch(`${cloud.operatorUrl}operator${path}`, {
    method,
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
  expect(answer.status).toBe(200);
}

async function callControlPlane(bearer: string, method: string, path: string, body?: object) {
  const answer = await fetch(`${cloud.controlPlaneUrl}/v1${path}`, {
    method,
    headers: { authorization: `Bearer ${bearer}`, "content-type": "application/json" },
    body: JSON.stringify(body),
  });
  return { status: answer.status, body: (await answer.json()) as { approvalId?: string } };
}
