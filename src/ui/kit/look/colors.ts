/** The greys of both themes and the manuscript. */
export const neutralColors = {
  100: '#f5f5f5',
  200: '#e5e5e5',
  300: '#d4d4d4',
  400: '#a3a3a3',
  700: '#404040',
  800: '#262626',
  900: '#171717',
} as const;

/** Colour scales by step; `A200` is translucent, for marks on a dark page. */
export const colorScales = {
  yellow: { 100: '#fef9c3', 200: '#fef08a', 900: '#713f12', A200: '#eab30859' },
  red: { 100: '#fee2e2', 200: '#fecaca', 500: '#ef4444', 900: '#7f1d1d', A200: '#ef444459' },
  purple: { 100: '#f3e8ff', 200: '#e9d5ff', 900: '#581c87', A200: '#a855f759' },
  blue: { 100: '#dbeafe', 200: '#bfdbfe', 800: '#1e40af', 900: '#1e3a8a', A200: '#3b82f659' },
  green: { 100: '#ecfccb', 200: '#d9f99d', 900: '#365314', A200: '#84cc1659' },
  slate: { 100: '#f1f5f9', 400: '#94a3b8', 700: '#334155', 900: '#0f172a' },
  stone: { 300: '#d6d3d1', 600: '#57534e', 700: '#44403c' },
  amber: { 500: '#f59e0b', 600: '#d97706' },
} as const;
