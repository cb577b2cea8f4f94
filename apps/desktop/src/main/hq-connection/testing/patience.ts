/** For what is bound to come: a busy machine takes its time. */
export const patience = { interval: 1, timeout: 20_000 };
