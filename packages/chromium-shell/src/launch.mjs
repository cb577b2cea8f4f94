import { enableCompileCache } from "node:module";

// Keeps compiled code for the next start, which halves the time until the application runs. Not in
// TypeScript: each start would load Node's compiler for this file alone.
enableCompileCache();
await import("./run.ts");
