import { useRef, useState } from "react";
import { ipcErrorMessage } from "../../../asking/ipc-error.ts";
import { untilKnown } from "../../../asking/outcome-unknown.ts";
import { useRefusal } from "../../../asking/use-refusal.ts";

type Section = "block-list" | "rules" | "add-rule";

export interface Attempts {
  /** Answers whether the change was saved. A section takes one at a time. */
  attempt(section: Section, failure: string, write: () => Promise<void>): Promise<boolean>;
  isPending(section: Section): boolean;
  failureOf(section: Section): string | null;
  clearFailure(): void;
}

/** The writes of a channel's page, of whose failures it shows one at a time. */
export function useAttempts(channel: string): Attempts {
  const running = useRef(new Set<Section>());
  const [pending, setPending] = useState<readonly Section[]>([]);
  const [refusal, setRefusal] = useRefusal(channel);
  const [refused, setRefused] = useState<Section | null>(null);

  return {
    async attempt(section, failure, write) {
      if (running.current.has(section)) return false;
      running.current.add(section);
      setPending([...running.current]);
      setRefusal(null);
      const say = (reason: string, error?: unknown) => {
        setRefused(section);
        setRefusal(reason, reason, error);
      };
      try {
        await untilKnown(write(), (reason) => say(reason));
        setRefused((now) => (now === section ? null : now));
        return true;
      } catch (error) {
        say(`${failure} ${ipcErrorMessage(error)}`, error);
        return false;
      } finally {
        running.current.delete(section);
        setPending([...running.current]);
      }
    },
    isPending: (section) => pending.includes(section),
    failureOf: (section) => (refused === section ? refusal : null),
    clearFailure: () => setRefusal(null),
  };
}
