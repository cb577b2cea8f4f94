// Runs before the tests of each file.
if (typeof document !== "undefined") {
  const { configure } = await import("@testing-library/react");
  const { afterAll, afterEach, expect } = await import("vitest");
  // What is bound to appear takes its time on a busy machine.
  configure({ asyncUtilTimeout: 30_000 });

  // Said of a change that comes just as an awaited `act` ends. It is drawn all the same.
  const ofTheTest = "The current testing environment is not configured to support act(...)";

  // React tells only the console of what it can't draw rightly, and goes on.
  const complaints: unknown[][] = [];
  const { error } = console;
  console.error = (...said) => {
    const [, , caller] = String(new Error().stack).split("\n");
    if (caller?.includes("/node_modules/react") && said[0] !== ofTheTest) complaints.push(said);
    error(...said);
  };
  const expectNone = () => expect(complaints.splice(0)).toEqual([]);
  afterEach(expectNone);
  // For what it says while a test's page is taken away.
  afterAll(expectNone);
}

export {};
