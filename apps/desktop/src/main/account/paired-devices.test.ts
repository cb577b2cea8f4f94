/*
 * Checks what `revoke` makes of a failed request: it succeeds only if the list then shows the
 * device as revoked on this computer's own HQ.
 */
import { expect, test, vi } from "vitest";
import type { AccountGateway } from "./control-plane-client.ts";
import { createPairedDevices } from "./paired-devices.ts";

test.each([
  ["revoked", "mine", true],
  ["active", "mine", false],
  // Such an account lists no device of this HQ, and lets it in all the same.
  ["revoked", "another account's", false],
  ["revoked", null, false],
])(
  "whose answer was lost, a revoke of a device that is %s on HQ %s is done: %s",
  async (status, gatewayId, isDone) => {
    const onRevoked = vi.fn();
    const { revoke } = createPairedDevices({
      client: {
        listGateways: async () => [
          { gatewayId: "mine", devices: [{ id: "p", status }] } as unknown as AccountGateway,
        ],
        // Forces the second look at the list, except without an HQ, where `revoke` throws before
        // calling this.
        revokePairing: () => Promise.reject(new Error("No answer")),
      },
      getIssuedGateway: async () => (gatewayId === null ? null : { gatewayId }),
      onRevoked,
    });
    expect(
      await revoke("p").then(
        () => true,
        () => false,
      ),
    ).toBe(isDone);
    // `Number` turns true into 1 and false into 0, so a failed revoke must not call back.
    expect(onRevoked).toHaveBeenCalledTimes(Number(isDone));
  },
);
