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

export const isUserSignOutPending = (): boolean => isPending;
