/**
 * One segment of an HQ address. Addresses fold "." and "..", so such an id would reach another
 * resource; encoding doesn't help against that.
 */
export function pathSegment(value: string): string {
  if (value === "" || value === "." || value === "..") {
    throw new Error(`"${value}" can't be used as a name here`);
  }
  return encodeURIComponent(value);
}
