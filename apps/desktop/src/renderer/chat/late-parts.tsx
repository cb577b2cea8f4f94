/** What draws messages is a fifth of the first screen's code, and that screen shows none. */
import { type ComponentType, lazy, useState } from "react";

export const OpenTranscript = late(
  async () => (await import("./open-transcript.tsx")).OpenTranscript,
);
export const ThreadPanel = late(
  async () => (await import("./work-panels/thread-panel.tsx")).ThreadPanel,
);

/** Has them ready before the first chat is opened. A failure shows where the part is needed. */
export const loadLateParts = (): Promise<unknown> =>
  Promise.allSettled([OpenTranscript.load(), ThreadPanel.load()]);

/** As `lazy`, which would suspend once even for what has been loaded ahead. */
function late<Props extends object>(read: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined;
  const load = async () => {
    loaded = await read();
    return { default: loaded };
  };
  const suspending = lazy(load);
  // biome-ignore lint/correctness/noComponentHookFactories: made once, as the module loads
  function Late(props: Props) {
    const [Part] = useState<ComponentType<Props>>(() => loaded ?? suspending);
    return <Part {...props} />;
  }
  return Object.assign(Late, { load });
}
