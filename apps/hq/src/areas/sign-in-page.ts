import { randomBytes } from "node:crypto";
import type { ServerResponse } from "node:http";
import { type Routes, SIGN_IN_PAGES } from "../http/routes.ts";
import type { HqCore } from "./area.ts";

export interface WaitingSignIn {
  readonly title: string;
  /** Afterwards its ticket must find nothing. */
  finish(isAllowed: boolean): void;
}

/** A browser has no bearer: this is all that guards a sign-in page. */
export const newTicket = (): string => randomBytes(24).toString("base64url");

/** Stands in for the sign-in page of an outside service. */
export function openSignInPage(
  core: HqCore,
  area: string,
  find: (ticket: string) => WaitingSignIn | undefined,
): { readonly routes: Routes; address(ticket: string): string } {
  const base = SIGN_IN_PAGES + area;
  const answer = (ticket: string, isAllowed: boolean) => {
    const signIn = find(ticket);
    if (!signIn) return GONE;
    signIn.finish(isAllowed);
    return page(200, isAllowed ? "Allowed" : "Denied", "<p>You can return to orvanta.</p>");
  };
  return {
    address: (ticket) => `${core.address()}${base}/${ticket}`,
    routes: {
      [`GET ${base}/:ticket`]: ({ params: [ticket] }) => {
        const signIn = find(ticket);
        return signIn ? page(200, `Sign in to ${signIn.title}`, question(ticket)) : GONE;
      },
      [`POST ${base}/:ticket/allow`]: ({ params: [ticket] }) => answer(ticket, true),
      [`POST ${base}/:ticket/deny`]: ({ params: [ticket] }) => answer(ticket, false),
    },
  };
}

const question = (ticket: string) => `<p>Your HQ asks for access. No real service is reached.</p>
<form method="post">
  <button formaction="${ticket}/deny">Deny</button>
  <button formaction="${ticket}/allow">Allow</button>
</form>`;

const page = (status: number, title: string, content: string) => (response: ServerResponse) => {
  const heading = title.replace(/[<&]/g, (sign) => (sign === "<" ? "&lt;" : "&amp;"));
  response
    .writeHead(status, { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" })
    .end(`<!doctype html>
<html lang="en">
<title>${heading}</title>
<style>
  :root { color-scheme: dark; font: 14px/1.5 system-ui; color: #ededf0; background: #0a0a0a; }
  body { max-width: 352px; margin: 14vh auto; padding: 0 24px; }
  h1 { font-size: 22px; }
  p { color: #a6a6b0; }
  button { padding: 8px 20px; border: 0; border-radius: 8px; font: inherit; background: #1d1d21; }
  button:last-child { font-weight: 600; color: #0b0e1f; background: #6ea8ff; }
</style>
<h1>${heading}</h1>
${content}`);
};

const GONE = page(404, "This sign-in is over", "<p>Start a new one in orvanta.</p>");
