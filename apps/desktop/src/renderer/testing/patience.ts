// Runs before the tests of each file.
if (typeof document !== "undefined") {
  const { configure } = await import("@testing-library/react");
  const { afterEach, expect } = await import("vitest");
  // What is bound to appear takes its time on a busy machine.
  configure({ asyncUtilTimeout: 30_000 });

  // React tells only the console of what it can't draw rightly, and goes on.
  const complaints: unknown[][] = [];
  const { error } = console;
  console.error = (...said) => {
    if (String(said[0]).includes("%s")) complaints.push(said);
    error(...said);
  };
  afterEach(() => expect(complaints.splice(0)).toEqual([]));
}

export {};
