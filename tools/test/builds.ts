/** The systems that everything here has to run on. */
const SYSTEMS = [
  ["linux", "x64"],
  ["linux", "arm64"],
  ["darwin", "x64"],
  ["darwin", "arm64"],
  ["win32", "x64"],
] as const;

interface LockedPackage {
  readonly os?: readonly string[];
  readonly cpu?: readonly string[];
  readonly libc?: readonly string[];
  readonly optional?: boolean;
  readonly optionalDependencies?: Readonly<Record<string, string>>;
}

type LockedPackages = Readonly<Record<string, LockedPackage>>;

/** Names each package of a lock file that can't be had for one of the systems. */
export function missingBuilds(packages: LockedPackages): string[] {
  return Object.entries(packages).flatMap(([path, own]) => {
    const builds = isLimited(own) && !own.optional ? [own] : buildsOf(path, packages);
    if (builds.length === 0) return [];
    return SYSTEMS.filter(([os, cpu]) => !builds.some((build) => runsOn(build, os, cpu))).map(
      ([os, cpu]) => `${path} has no build for ${os} on ${cpu}`,
    );
  });
}

/** The forms of a package, each for one processor. What serves a whole system is an extra for it. */
function buildsOf(path: string, packages: LockedPackages): LockedPackage[] {
  const names = Object.keys(packages[path]?.optionalDependencies ?? {});
  const limited = names.flatMap((name) => find(name, path, packages) ?? []).filter(isLimited);
  return limited.some(({ cpu }) => cpu?.length === 1) ? limited : [];
}

/** Looks for a package as Node does: first in the folder of the one that needs it. */
function find(name: string, from: string, packages: LockedPackages): LockedPackage | undefined {
  const found = packages[`${from && `${from}/`}node_modules/${name}`];
  if (found || !from) return found;
  return find(name, from.slice(0, Math.max(0, from.lastIndexOf("/node_modules/"))), packages);
}

const isLimited = ({ os, cpu }: LockedPackage) => Boolean(os ?? cpu);

const runsOn = (build: LockedPackage, os: string, cpu: string) =>
  (build.os?.includes(os) ?? true) &&
  (build.cpu?.includes(cpu) ?? true) &&
  (os !== "linux" || (build.libc?.includes("glibc") ?? true));
