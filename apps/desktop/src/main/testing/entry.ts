// The application as the tests of the secure store start it. The flows bundle this script for
// themselves; the build knows nothing of it.
import { homedir } from "node:os";
import { join } from "node:path";
import { requestSecretStore } from "../index.ts";
import { softwareEnclave } from "./software-enclave.ts";

requestSecretStore({
  kind: "test",
  enclaveSwitch: process.env.ORVANTA_ENCLAVE_STORE === "1",
  today: {
    kind: "file",
    file: join(homedir(), "test-keychain", "secrets.json"),
    migrationOwnerDir: join(homedir(), "test-keychain", "migrations"),
  },
  enclaveAddon: softwareEnclave(join(homedir(), "software-enclave")),
});
