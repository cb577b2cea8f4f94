import { type ComponentType, type ReactNode, useEffect, useState } from "react";

/**
 * A part of the page whose code is loaded when it is first shown, or ahead with `load`. Unlike `lazy`
 * with its fallback, which stays on show for a third of a second, however soon the code is there.
 */
export function late<Props extends object>(read: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined;
  const load = async () => {
    loaded = await read();
    return loaded;
  };
  // biome-ignore lint/correctness/noComponentHookFactories: made once, as the module loads
  function Late(props: Props & { readonly meanwhile?: ReactNode }) {
    const [Part, setPart] = useState(() => loaded);
    useEffect(() => {
      if (Part) return;
      const fail = (failure: unknown) =>
        setPart(() => {
          throw failure;
        });
      load().then((part) => setPart(() => part), fail);
    }, [Part]);
    return Part ? <Part {...props} /> : props.meanwhile;
  }
  return Object.assign(Late, { load });
}
