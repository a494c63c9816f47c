/** The styles of the dividers between scenes. */
export const sceneDividerLook = {
  '.scene-divider': {
    display: 'flex',
    justifyContent: 'center',
    alignItems: 'center',
    gap: 1,
    py: 4,
    color: 'divider',
    userSelect: 'none',
  },
  '.divider-line': { width: '60%', height: 2, borderRadius: 1, backgroundColor: 'currentColor' },
  '.divider-heart': { fontSize: '1.4rem' },
  '.divider-asterisks': { letterSpacing: '0.6em', pl: '0.6em' },
  '.divider-diamond': { position: 'relative', width: '44%', height: '1px', backgroundColor: 'currentColor' },
  '.divider-diamond::after': {
    content: '""',
    position: 'absolute',
    top: '50%',
    left: '50%',
    width: 7,
    height: 7,
    backgroundColor: 'currentColor',
    transform: 'translate(-50%, -50%) rotate(45deg)',
  },
} as const;
