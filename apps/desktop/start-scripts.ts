/** How the code of the first screen is cut into scripts, and how the page gets them soonest. */
import type { Plugin, Rolldown } from "vite";

/**
 * The browser compiles each script on a thread of its own, but each also costs some milliseconds: so a
 * few large ones are ready soonest. Each takes its modules with all that they import, except what one
 * above it has taken.
 */
export const startScripts: Rolldown.CodeSplittingGroup[] = [
  // What the entry script imports: it runs while the others are still being compiled.
  {
    name: "early",
    test: /[\\/](error-reports|what-goes|stray-presses|early-status|service-address)\.ts$|vite[\\/]preload-helper/,
  },
  // All that the companion's page needs too, so that it loads none of those below.
  {
    name: "react",
    test: /node_modules[\\/](react|react-dom|lucide-react)[\\/]|[\\/]reduced-motion\.ts$/,
  },
  { name: "router", test: /node_modules[\\/]@tanstack[\\/]react-router[\\/]/ },
  // With the few lines that the account's scripts share with other pages too.
  {
    name: "show-page",
    test: /[\\/](show-page|account-recovery|user-memory|user-sign-out|renderer-channel)\.tsx?$/,
  },
];

/**
 * The browser compiles the account SDK as a whole, beside the page, which is drawing by then. The others
 * are all needed at once, and are ready sooner when each function waits for its first call.
 */
export const isCompiledAhead = (script: string): boolean => script === "app-providers";

/**
 * As it loads, the router reads scroll positions from the session's storage, which holds the page up
 * until the browser has answered. No screen restores any, so it is told that there is no storage.
 */
export const withoutScrollStorage: Plugin = {
  name: "without-scroll-storage",
  transform: {
    filter: { id: /router-core[\\/]dist[\\/]esm[\\/]scroll-restoration\.js$/ },
    handler(code) {
      const read = "return sessionStorage;";
      if (!code.includes(read))
        this.error("The router reads its scroll positions differently now.");
      // Of the same length, so that the source map stays true.
      return { code: code.replace(read, "return;".padEnd(read.length)), map: null };
    },
  },
};

const ACCOUNT_PRELOAD = "preload-account.js";

/**
 * The page asks for the start scripts at once, and not only when its entry script has run. Those of the
 * account are left out where there is no account service, which only a script can tell. That is a file:
 * the policy of a package runs no script that stands in the page.
 */
export const preloadStartScripts: Plugin = {
  name: "preload-start-scripts",
  transformIndexHtml(_, { chunk, bundle = {} }) {
    const page = withImports(bundle, "show-page");
    if (!chunk?.dynamicImports.some((name) => page.includes(name))) return;
    if (chunk.imports.length > 1) {
      throw new Error(`The entry script waits for ${chunk.imports}: add its imports to "early".`);
    }
    const wanted = page.filter((name) => !chunk.imports.includes(name));
    return [
      { tag: "script", attrs: { async: true, src: `./${ACCOUNT_PRELOAD}` } },
      ...wanted.map((name) => ({ tag: "link", attrs: link(name), injectTo: "head" as const })),
    ];
  },
  generateBundle(_, bundle) {
    const page = withImports(bundle, "show-page");
    const slowing = Object.values(bundle)
      .filter((file) => file.type === "chunk" && page.includes(file.fileName))
      .flatMap((script) => ("moduleIds" in script ? script.moduleIds : []))
      .find((path) => /[\\/]transcript[\\/]messages[\\/]/.test(path));
    if (slowing) {
      throw new Error(`The first screen would wait for ${slowing}: import it by "late-parts.ts".`);
    }
    const wanted = withImports(bundle, "app-providers").filter((name) => !page.includes(name));
    const source = `if (window.api?.accountKey)
  for (const link of ${JSON.stringify(wanted.map(link))})
    document.head.append(Object.assign(document.createElement("link"), link));`;
    this.emitFile({ type: "asset", fileName: ACCOUNT_PRELOAD, source });
  },
};

function withImports(bundle: Rolldown.OutputBundle, script: string): string[] {
  const files = Object.values(bundle);
  const file = files.find((file) => file.type === "chunk" && file.name === script);
  return file?.type === "chunk" ? [...file.imports, file.fileName] : [];
}

const link = (name: string) => ({ rel: "modulepreload", crossOrigin: "", href: `./${name}` });
