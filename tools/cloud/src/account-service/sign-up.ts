import { type Routes, textField } from "../server.ts";
import { type Client, newId, type SignUp, type Verification } from "../store.ts";
import type { Switches } from "../switches.ts";
import type { Accounts } from "./accounts.ts";
import { passwordSettings } from "./environment.ts";
import { notFound, refuse } from "./refusals.ts";

const leakedPasswords = new Set(["password", "password1", "12345678", "qwertyuiop"]);

export function signUpRoutes(accounts: Accounts, switches: Switches): Routes {
  const { resources, forClient } = accounts;

  const begin = (client: Client, email: string, verification: Verification | null): SignUp => {
    refuseTakenAddress(email);
    client.signUp = {
      id: newId("sua"),
      email,
      verification,
      hasPassword: false,
      needsName: switches.moreAsked,
      userId: null,
      sessionId: null,
    };
    return client.signUp;
  };

  /** A new account needs a proven address and a password, in whatever order they come. */
  const complete = (client: Client, signUp: SignUp) => {
    const isVerified = signUp.verification?.status === "verified";
    const isReady = isVerified && signUp.hasPassword && !signUp.needsName;
    if (!isReady || signUp.sessionId !== null) return;
    refuseTakenAddress(signUp.email);
    const user = accounts.addUser(signUp.email);
    signUp.userId = user.id;
    signUp.sessionId = accounts.openSession(client, user).id;
  };

  const refuseTakenAddress = (email: string) => {
    if (accounts.findUserByEmail(email)) {
      throw refuse("form_identifier_exists", "That email address is taken. Please try another.");
    }
  };

  return {
    "POST /v1/client/sign_ups": forClient((client, request) => {
      if (textField(request, "transfer") !== "true") {
        const email = textField(request, "email_address");
        if (email === null) throw refuse("form_param_missing", "Enter an email address.");
        return resources.signUp(begin(client, email, null));
      }
      const { email, verification } = client.signIn ?? {};
      if (!email || verification?.status !== "transferable") {
        throw refuse("sign_up_transfer_invalid", "There is no sign-in to go on from.");
      }
      return resources.signUp(begin(client, email, { ...verification, status: "verified" }));
    }),

    "GET /v1/client/sign_ups/:id": forClient((client, request) =>
      resources.signUp(ownSignUp(client, request.params.id)),
    ),

    "PATCH /v1/client/sign_ups/:id": forClient((client, request) => {
      const signUp = ownSignUp(client, request.params.id);
      const password = textField(request, "password");
      if (password !== null) {
        refuseBadPassword(password);
        signUp.hasPassword = true;
      }
      complete(client, signUp);
      return resources.signUp(signUp);
    }),

    "POST /v1/client/sign_ups/:id/prepare_verification": forClient((client, request) => {
      const signUp = ownSignUp(client, request.params.id);
      signUp.verification = accounts.mailCode(signUp.email);
      return resources.signUp(signUp);
    }),

    "POST /v1/client/sign_ups/:id/attempt_verification": forClient((client, request) => {
      const signUp = ownSignUp(client, request.params.id);
      accounts.checkCode(signUp.verification, request).status = "verified";
      complete(client, signUp);
      return resources.signUp(signUp);
    }),
  };
}

function ownSignUp(client: Client, id: string | undefined): SignUp {
  if (client.signUp?.id !== id || !client.signUp) throw notFound();
  return client.signUp;
}

function refuseBadPassword(password: string) {
  if (password.length < passwordSettings.min_length) {
    throw refuse("form_password_length_too_short", "Passwords must be 8 characters or more.");
  }
  if (Buffer.byteLength(password) > passwordSettings.max_length) {
    throw refuse("form_password_size_in_bytes_exceeded", "This password is too long.");
  }
  if (leakedPasswords.has(password.toLowerCase())) {
    throw refuse("form_password_pwned", "This password has been found in a data breach.");
  }
}
