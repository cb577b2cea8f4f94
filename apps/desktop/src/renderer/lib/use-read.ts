import { useCallback, useEffect, useRef, useState } from "react";
import { ipcErrorMessage } from "./ipc-error.ts";

interface ReadState<Value> {
  /** The last answer, which outlasts a failed read; none before the first. */
  readonly value: Value | undefined;
  /** Why the newest read failed. */
  readonly failure: string | null;
}

interface Read<Value> extends ReadState<Value> {
  readonly reload: () => Promise<void>;
  /** Puts what a write brought about in the answer's place, and drops the reads under way. */
  readonly put: (value: Value) => void;
}

/**
 * Reads something when the component appears, and again when `read` becomes another function. Of reads
 * that overlap only the newest counts.
 */
export function useRead<Value>(
  read: () => Promise<Value>,
  failureText: (error: unknown) => string = ipcErrorMessage,
): Read<Value> {
  const [state, setState] = useState<ReadState<Value>>({ value: undefined, failure: null });
  const newest = useRef(0);

  const reload = useCallback(async () => {
    newest.current += 1;
    const own = newest.current;
    setState((last) => (last.failure === null ? last : { ...last, failure: null }));
    try {
      const value = await read();
      if (own === newest.current) setState({ value, failure: null });
    } catch (error) {
      if (own === newest.current) setState(({ value }) => ({ value, failure: failureText(error) }));
    }
  }, [read, failureText]);

  const put = useCallback((value: Value) => {
    newest.current += 1;
    setState({ value, failure: null });
  }, []);

  useEffect(() => {
    reload();
    return () => {
      newest.current += 1;
    };
  }, [reload]);

  return { ...state, reload, put };
}
