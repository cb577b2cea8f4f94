import { useCallback, useEffect, useState } from "react";
import type { FailureKind } from "../../shared/failure-kinds.ts";
import { createLatest } from "../../shared/latest.ts";
import { failureKind, ipcErrorMessage } from "./ipc-error.ts";
import { onLateChange } from "./late-changes.ts";

interface ReadState<Value> {
  /** The last answer, which outlasts a failed read; none before the first. */
  readonly value: Value | undefined;
  /** Why the newest read failed. */
  readonly failure: string | null;
  readonly failureKind?: FailureKind | undefined;
}

interface Read<Value> extends ReadState<Value> {
  readonly reload: () => Promise<void>;
  /** For a read that nobody has asked for: one that fails leaves everything as it is. */
  readonly refresh: () => Promise<void>;
  /** Puts what a write brought about in the answer's place, and drops the reads under way. */
  readonly put: (value: Value) => void;
}

/**
 * Reads something when the component appears, and again when `read` becomes another function or a late
 * change may concern it. Of reads that overlap only the newest counts.
 */
export function useRead<Value>(read: () => Promise<Value>): Read<Value> {
  const [state, setState] = useState<ReadState<Value>>({ value: undefined, failure: null });
  const [latest] = useState(createLatest);

  const reload = useCallback(async () => {
    const reading = latest.begin();
    setState((last) => (last.failure === null ? last : { ...last, failure: null }));
    try {
      const value = await read();
      if (reading.isNews()) setState({ value, failure: null });
    } catch (error) {
      if (!reading.isNews()) return;
      const failure = ipcErrorMessage(error);
      setState(({ value }) => ({ value, failure, failureKind: failureKind(error) }));
    }
  }, [read, latest]);

  const refresh = useCallback(async () => {
    const reading = latest.begin();
    const state = await read().then(
      (value) => ({ value, failure: null }),
      () => null,
    );
    if (state && reading.isNews()) setState(state);
  }, [read, latest]);

  const put = useCallback(
    (value: Value) => {
      latest.outdate();
      setState({ value, failure: null });
    },
    [latest],
  );

  useEffect(() => {
    reload();
    const ignoreLateChanges = onLateChange(reload);
    return () => {
      ignoreLateChanges();
      latest.outdate();
    };
  }, [reload, latest]);

  return { ...state, reload, refresh, put };
}
