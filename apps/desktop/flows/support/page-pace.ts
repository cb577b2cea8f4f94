import type { Page } from "playwright-core";

export interface Pace {
  readonly framesPerSecond: number;
  /** Milliseconds; the browser tells of none under 50. */
  readonly longestTask: number;
}

/** Watches how evenly a page draws; the answer ends it. */
export async function watchPace(page: Page): Promise<() => Promise<Pace>> {
  const watch = await page.evaluateHandle(() => {
    const began = performance.now();
    let frames = 0;
    let longestTask = 0;
    const tasks = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longestTask = Math.max(longestTask, duration);
    });
    tasks.observe({ type: "longtask" });
    const count = () => {
      frames += 1;
      frame = requestAnimationFrame(count);
    };
    let frame = requestAnimationFrame(count);
    return () => {
      cancelAnimationFrame(frame);
      tasks.disconnect();
      return { framesPerSecond: (frames * 1000) / (performance.now() - began), longestTask };
    };
  });
  return () => watch.evaluate((end) => end());
}

/** Megabytes in use once everything that nobody needs is gone. */
export async function memoryOf(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("HeapProfiler.collectGarbage");
  const { usedSize } = await session.send("Runtime.getHeapUsage");
  await session.detach();
  return usedSize / 1e6;
}

/** The share of so many seconds in which the page's thread worked, without its waits for a processor. */
export async function busyShareOf(page: Page, seconds: number): Promise<number> {
  const endWatch = await watchBusyShare(page);
  await page.waitForTimeout(seconds * 1000);
  return endWatch();
}

/** Watches for which share of the time the page's thread has something to do; the answer ends it. */
export async function watchBusyShare(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const read = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    const metric = (name: string) => metrics.find((one) => one.name === name)?.value ?? Number.NaN;
    return { busy: metric("TaskDuration"), time: metric("Timestamp") };
  };
  const before = await read();
  return async () => {
    const after = await read();
    await session.detach();
    return (after.busy - before.busy) / (after.time - before.time);
  };
}
