/** The "file:" address of something in a folder, whose name may hold "#", "?" or "%". */
export function fileAddress(folder: string, name: string): string {
  const drive = /^[A-Za-z]:/.exec(folder)?.[0];
  const segments = drive ? folder.slice(drive.length).split(/[\\/]/) : folder.split("/");
  const path = [...segments, name].map(encodeURIComponent).join("/");
  return drive ? `file:///${drive}${path}` : `file://${path}`;
}
