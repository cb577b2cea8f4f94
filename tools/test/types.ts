import { step } from "../lib/commands.ts";
import { checkTypes } from "./checks.ts";

await step("The types fit", checkTypes).catch((error: Error) => {
  console.error(error.message);
  process.exitCode = 1;
});
