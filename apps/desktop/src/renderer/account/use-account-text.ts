import { useAccountAuth } from "./use-account-auth.ts";

/** Who is signed in, as a text that changes with the user, the organisation and every sign-in. */
export function useAccountText(): string {
  const { userId, orgId, sessionId } = useAccountAuth();
  return JSON.stringify([userId ?? null, orgId ?? null, sessionId ?? null]);
}
