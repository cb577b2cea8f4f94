import { EventEmitter } from "node:events";

/** The computer's state, as the control socket tells it; the layer watches none itself. */
export const powerState = { idleSeconds: 0 };

export const powerMonitor = Object.assign(new EventEmitter(), {
  getSystemIdleTime: () => powerState.idleSeconds,
});
