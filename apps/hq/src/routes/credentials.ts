import type { Routes } from "../http/routes.ts";
import type { CredentialStore } from "../store/credential-store.ts";
import { text } from "./fields.ts";

export function credentialRoutes(credentials: CredentialStore): Routes {
  return {
    "GET /credentials": () => credentials.names(),
    "POST /credentials": ({ body }) => credentials.save(text(body, "key"), text(body, "value")),
    "DELETE /credentials/:name": ({ params: [name] }) => credentials.remove(name),
    "PUT /credentials/provider/:provider/:name": ({ params: [provider, name], body }) =>
      credentials.saveProviderKey(provider, name, text(body, "value")),
    "DELETE /credentials/provider/:provider/:name": ({ params: [provider, name] }) =>
      credentials.removeProviderKey(provider, name),
    "POST /credentials/provider-oauth": ({ body }) =>
      credentials.saveSignIn(
        text(body, "provider"),
        text(body, "name"),
        text(body, "access"),
        text(body, "refresh"),
      ),
    "GET /credentials/provider/:provider/:name/check": ({ params: [provider, name] }) =>
      credentials.lastCheck(provider, name),
    "POST /credentials/provider/:provider/:name/check": ({ params: [provider, name] }) =>
      credentials.check(provider, name),
  };
}
