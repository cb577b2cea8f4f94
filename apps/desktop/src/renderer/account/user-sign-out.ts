import { api } from "../lib/bridge.ts";
import type { AccountAuth } from "./use-account-auth.ts";

let isPending = false;

/**
 * A screen that signs the user out marks it first and reports it by itself, so that the page's
 * reporter doesn't report it again. When the sign-out fails, the screen clears the mark.
 */
export function markUserSignOut(): void {
  isPending = true;
}

export function clearUserSignOut(): void {
  isPending = false;
}

/** For such a screen: all of it. */
export async function signOut(auth: Pick<AccountAuth, "signOut">): Promise<void> {
  markUserSignOut();
  try {
    await api().accountSignedOut();
    // With a callback the SDK leaves the user on the screen.
    await auth.signOut(() => {});
  } catch (failure) {
    clearUserSignOut();
    throw failure;
  }
}

export const isUserSignOutPending = (): boolean => isPending;
