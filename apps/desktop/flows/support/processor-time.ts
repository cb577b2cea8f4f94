import { runningProcesses } from "../../../../tools/system/processes.ts";

/** The processor time that one process has used. */
export const processorSecondsOf = (pid: number): number =>
  runningProcesses().find((each) => each.pid === pid)?.seconds ?? Number.NaN;
