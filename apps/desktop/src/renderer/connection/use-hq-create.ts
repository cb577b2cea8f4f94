import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { createHqCreation, type HqCreationState } from "./hq-creation.ts";

export type HqCreate = HqCreationState & { readonly start: () => Promise<void> };

export function useHqCreate(
  otherAccount = false,
  onUnseenFailure?: (error: string) => void,
): HqCreate {
  const [creation] = useState(() => createHqCreation(otherAccount, onUnseenFailure));
  useEffect(() => creation.enter(), [creation]);
  return { ...useStore(creation.state), start: creation.start };
}
