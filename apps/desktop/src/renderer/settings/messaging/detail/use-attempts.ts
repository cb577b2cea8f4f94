import { useEffect, useRef, useState } from "react";
import { ipcErrorMessage } from "../../../lib/ipc-error.ts";

type Section = "block-list" | "rules" | "add-rule";

export interface Attempts {
  /** Answers whether the change was saved. A section takes one at a time. */
  attempt(section: Section, failure: string, write: () => Promise<void>): Promise<boolean>;
  isPending(section: Section): boolean;
  failureOf(section: Section): string | null;
  clearFailure(): void;
}

/** The writes of a channel's page, of whose failures it shows one at a time. */
export function useAttempts(): Attempts {
  const running = useRef(new Set<Section>());
  const [pending, setPending] = useState<readonly Section[]>([]);
  const [failed, setFailed] = useState<{ section: Section; text: string } | null>(null);
  const focused = useRef<Element | null>(null);

  // A button that is off while its write runs loses the focus; afterwards it gets it back.
  useEffect(() => {
    const isLost = pending.length === 0 && document.activeElement === document.body;
    if (isLost && focused.current instanceof HTMLElement) focused.current.focus();
  }, [pending]);

  return {
    async attempt(section, failure, write) {
      if (running.current.has(section)) return false;
      running.current.add(section);
      focused.current = document.activeElement;
      setPending([...running.current]);
      setFailed(null);
      try {
        await write();
        return true;
      } catch (error) {
        setFailed({ section, text: `${failure} ${ipcErrorMessage(error)}` });
        return false;
      } finally {
        running.current.delete(section);
        setPending([...running.current]);
      }
    },
    isPending: (section) => pending.includes(section),
    failureOf: (section) => (failed?.section === section ? failed.text : null),
    clearFailure: () => setFailed(null),
  };
}
