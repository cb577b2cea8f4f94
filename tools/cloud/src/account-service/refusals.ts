import { json, Refusal } from "../server.ts";

/** Refusals in the form that the authentication SDK reads; the application words the codes. */
export function refuse(code: string, message: string, status = 422, meta?: object): Refusal {
  const error = { code, message, long_message: message, meta: {} };
  return new Refusal(json({ errors: [error], ...(meta && { meta }) }, status));
}

export function notFound(): Refusal {
  return refuse("resource_not_found", "Not found", 404);
}
