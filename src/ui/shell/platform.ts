export const isMacPlatform = () => /mac/i.test(navigator.userAgent);

/** Where the system frames the window, the system also draws its buttons. */
export const hasSystemFrame = () => isMacPlatform() || window.outerHeight > window.innerHeight;
