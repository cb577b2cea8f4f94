import { type Routes, textField } from "../server.ts";
import { type Client, newId, type SignIn } from "../store.ts";
import type { Switches } from "../switches.ts";
import type { Accounts } from "./accounts.ts";
import type { BrowserSignIns } from "./browser-sign-in.ts";
import { notFound, refuse } from "./refusals.ts";

export function signInRoutes(
  accounts: Accounts,
  browserSignIns: BrowserSignIns,
  switches: Switches,
): Routes {
  const { resources, findUserByEmail, forClient } = accounts;

  /** A proven address signs its account in, or makes the sign-in ready to become a sign-up. */
  const prove = (client: Client, signIn: SignIn, email: string) => {
    const user = findUserByEmail(email);
    signIn.email = email;
    if (signIn.verification) signIn.verification.status = user ? "verified" : "transferable";
    const isComplete = user && !switches.moreAsked;
    signIn.sessionId = isComplete ? accounts.openSession(client, user).id : null;
    return user !== undefined;
  };

  return {
    "POST /v1/client/sign_ins": forClient((client, request) => {
      // As `single_session_mode` says.
      if (client.sessions.length > 0) throw refuse("session_exists", "You're already signed in.");
      const strategy = textField(request, "strategy");
      if (strategy !== null) {
        client.signIn = browserSignIns.begin(strategy, request);
        return resources.signIn(client.signIn);
      }
      const email = textField(request, "identifier");
      const mayBecomeSignUp =
        textField(request, "sign_up_if_missing") === "true" && !switches.unknownAddressRefused;
      if (email === null || (!findUserByEmail(email) && !mayBecomeSignUp)) {
        throw refuse("form_identifier_not_found", "Couldn't find your account.");
      }
      client.signIn = { id: newId("sia"), email, verification: null, sessionId: null };
      return resources.signIn(client.signIn);
    }),

    // The application comes back here from the browser, with the proof that it was there.
    "GET /v1/client/sign_ins/:id": forClient((client, request) => {
      const signIn = ownSignIn(client, request.params.id);
      const email = browserSignIns.redeem(signIn, request.url.searchParams);
      if (email !== null) prove(client, signIn, email);
      return resources.signIn(signIn);
    }),

    "POST /v1/client/sign_ins/:id/prepare_first_factor": forClient((client, request) => {
      const signIn = ownSignIn(client, request.params.id);
      if (signIn.email === null) throw notFound();
      signIn.verification = accounts.mailCode(signIn.email);
      return resources.signIn(signIn);
    }),

    "POST /v1/client/sign_ins/:id/attempt_first_factor": forClient((client, request) => {
      const signIn = ownSignIn(client, request.params.id);
      accounts.checkCode(signIn.verification, request);
      if (signIn.email === null) throw notFound();
      if (!prove(client, signIn, signIn.email)) {
        const meta = { client: resources.client(client) };
        const message = "There is no account for this address yet.";
        throw refuse("sign_up_if_missing_transfer", message, 422, meta);
      }
      return resources.signIn(signIn);
    }),
  };
}

function ownSignIn(client: Client, id: string | undefined): SignIn {
  if (client.signIn?.id !== id || !client.signIn) throw notFound();
  return client.signIn;
}
