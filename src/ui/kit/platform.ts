export const isMacPlatform = () => /mac/i.test(navigator.userAgent);

/** Matches windows without a frame from the system. Only full-screen windows have none. */
export const framelessWindow = '(display-mode: fullscreen)';
