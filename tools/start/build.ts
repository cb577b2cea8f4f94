import { build } from "../lib/build.ts";

await build().catch((error: Error) => {
  console.error(error.message);
  process.exitCode = 1;
});
