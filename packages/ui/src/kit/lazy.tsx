import { type ComponentType, useEffect, useState } from "react";
import { useSnapshot } from "../client.js";
import { Loading } from "./notices.js";

/**
 * A view whose module is fetched when it is first shown; a failure goes to the nearest Boundary. React's own `lazy` is
 * not used because it holds a view back for 300 ms once its fallback has shown, and the hub answers in 10. While the
 * hub is away nothing is fetched: a browser may keep a failed import until the page is loaded again.
 */
export function lazyView<Module, Name extends keyof Module>(load: () => Promise<Module>, name: Name): Module[Name] {
  let loaded: Module | null = null;
  // biome-ignore lint/correctness/noComponentHookFactories: called once per view, at the top of a module
  return function LazyView(props: object) {
    const [module, setModule] = useState(loaded);
    const canLoad = useSnapshot(({ connected }) => connected);
    useEffect(() => {
      if (!canLoad || module) return;
      load().then(
        (module) => setModule((loaded = module)),
        (error) =>
          setModule(() => {
            throw error;
          }),
      );
    }, [canLoad, module]);
    if (!module) return <Loading />;
    const View = module[name] as ComponentType;
    return <View {...props} />;
  } as Module[Name];
}
