import type { Cloud } from "../cloud.ts";

/** The fields of the account service's answers that tests read. */
interface AccountAnswer {
  readonly response: {
    readonly id: string;
    readonly status: string;
    readonly sessions: readonly object[];
    readonly first_factor_verification: { readonly external_verification_redirect_url: string };
  };
  readonly client: {
    readonly sessions: readonly { id: string; last_active_token: { jwt: string } }[];
  };
}

/**
 * Speaks as the authentication SDK does: forms, and the token from the first answer. The service may
 * move to another port meanwhile.
 */
export function createAccountClient(cloud: () => Pick<Cloud, "accountUrl" | "operatorUrl">) {
  let token = "";
  const call = async (path: string, init: RequestInit) => {
    const answer = await fetch(`${cloud().accountUrl}/v1${path}`, {
      ...init,
      headers: token === "" ? {} : { authorization: `Bearer ${token}` },
    });
    token = answer.headers.get("authorization") ?? token;
    return (await answer.json()) as AccountAnswer;
  };
  const post = (path: string, form: Record<string, string>) =>
    call(path, { method: "POST", body: new URLSearchParams(form) });

  const mailedCode = async (email: string): Promise<string> => {
    const query = new URLSearchParams({ email });
    const answer = await fetch(`${cloud().operatorUrl}operator/code?${query}`);
    return ((await answer.json()) as { code: string }).code;
  };
  return {
    get: (path: string) => call(path, {}),
    post,
    mailedCode,

    /** A new account with its session and the bearer for the control plane. */
    async signUp(email: string) {
      const { response } = await post("/client/sign_ups", { email_address: email });
      const path = `/client/sign_ups/${response.id}`;
      await post(`${path}/prepare_verification`, {});
      await post(`${path}/attempt_verification`, { code: await mailedCode(email) });
      const done = await post(`${path}?_method=PATCH`, { password: "long enough" });
      const id = done.client.sessions[0]?.id ?? "";
      const made = await post(`/organizations?_clerk_session_id=${id}`, { name: "My crewlet" });
      const organization = { active_organization_id: made.response.id };
      const { client } = await post(`/client/sessions/${id}/touch`, organization);
      const [session] = client.sessions;
      return { id: session?.id ?? "", bearer: session?.last_active_token.jwt ?? "" };
    },
  };
}
