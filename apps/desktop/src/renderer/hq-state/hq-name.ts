import { api } from "../lib/api.ts";
import { createHqStore, holdHq } from "../lib/hq-store.ts";

/** What the active HQ is called; null until that is known. */
export const useHqName = createHqStore<{ readonly name: string | null }>(() => ({ name: null }));

/** For a new page and a new name. */
export function readHqName(): void {
  const isSameHq = holdHq();
  api
    .gatewayName()
    .then((name) => isSameHq() && useHqName.setState({ name }))
    .catch(() => {});
}
