/**
 * The authentication SDK waits for a script with its own screens, none of which is shown here. When
 * the service is out of reach at the start, that script fails for good and the SDK never loads. Call
 * this before the SDK's provider is mounted.
 */
export function doWithoutSdkScreens(): void {
  Object.assign(window, { __internal_ClerkUICtor: NoScreens });
}

class NoScreens {
  ensureMounted(): Promise<this> {
    return Promise.resolve(this);
  }
  updateProps(): void {}
}
