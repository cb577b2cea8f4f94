export const isMac = !/^(win|linux)/i.test(navigator.platform);
