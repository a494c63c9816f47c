export const isMacPlatform = () => /mac/i.test(navigator.userAgent);

/** The system frames every window and draws its buttons there, but for one that fills the whole screen. */
export const framelessWindow = '(display-mode: fullscreen)';
