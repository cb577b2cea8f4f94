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
      [`GET ${base}/:ticket`]: ({ params: [ticket = ""] }) => {
        const signIn = find(ticket);
        return signIn ? page(200, `Sign in to ${signIn.title}`, question(ticket)) : GONE;
      },
      [`POST ${base}/:ticket/allow`]: ({ params: [ticket = ""] }) => answer(ticket, true),
      [`POST ${base}/:ticket/deny`]: ({ params: [ticket = ""] }) => answer(ticket, false),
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
  :root { color-scheme: dark; font: 16px/1.5 system-ui; }
  body { max-width: 26rem; margin: 20vh auto; }
  button { padding: 0.5rem 1.25rem; font: inherit; }
</style>
<h1>${heading}</h1>
${content}`);
};

const GONE = page(404, "This sign-in is over", "<p>Start a new one in orvanta.</p>");
