import { Fade } from '@mui/material';
import { blueGrey as darkScale, pink, orange as warningScale } from '@mui/material/colors';
import { alpha, type Theme } from '@mui/material/styles';
import { deepmerge } from '@mui/utils';
import { defaultTheme, type RaThemeOptions } from 'react-admin';
import { colorScales, neutralColors } from './colors';

interface BlockColors {
  main: string;
  light: string;
  lighter: string;
}

type HighlightName = 'yellow' | 'red' | 'purple' | 'blue' | 'green';

/** What the editor's own blocks and marks are drawn with: `theme.palette.custom`. */
export interface EditorColors {
  beatBlockBackground: BlockColors;
  loreBlockBackground: BlockColors;
  highlights: Record<HighlightName, { backgroundColor: string; color: string }>;
}

declare module '@mui/material/styles' {
  interface Palette {
    custom: EditorColors;
  }
  interface PaletteOptions {
    custom?: EditorColors;
  }
}

const { yellow, red, purple, blue, green, slate, stone, amber } = colorScales;
const highlightScales = { yellow, red, purple, blue, green };

/** A pale tint under dark text, or a translucent one under pale text. */
function highlights(background: 200 | 'A200', text: 900 | 100): EditorColors['highlights'] {
  const entries = Object.entries(highlightScales).map(([name, scale]) => [
    name,
    { backgroundColor: scale[background], color: scale[text] },
  ]);
  return Object.fromEntries(entries);
}

const fontFamily = 'Roboto, Helvetica, Arial, sans-serif';
const button = '&.main-nav-button';
const focusRing = (theme: Theme) => `2px solid ${theme.palette.primary.light}`;

const baseTheme = deepmerge<RaThemeOptions>(defaultTheme, {
  typography: { fontFamily, button: { textTransform: 'none' } },
  components: {
    MuiCssBaseline: {
      styleOverrides: (theme: Theme) => ({
        // What a page shows must not move aside when it grows longer than its window.
        html: { scrollbarGutter: 'stable' },
        ':focus-visible': { outline: focusRing(theme), outlineOffset: 2 },
        '.ProseMirror:focus-visible, input:focus-visible, textarea:focus-visible': { outline: 'none' },
        // It only holds the focus until the first Tab.
        '.MuiDialog-container:focus-visible, .MuiDialog-paper:focus-visible': { outline: 'none' },
        // What the writer wrote and what went wrong can be marked and copied, the rest is furniture.
        body: { scrollbarColor: `${theme.palette.action.disabled} transparent`, userSelect: 'none' },
        '.ProseMirror, [role=alert]': { userSelect: 'text' },
        img: { WebkitUserDrag: 'none' },
      }),
    },
    // By itself a larger line would be a heading for who hears the page.
    MuiTypography: { defaultProps: { variantMapping: { subtitle1: 'p', subtitle2: 'p' } } },
    MuiButtonBase: {
      defaultProps: { disableRipple: true },
      styleOverrides: {
        root: ({ theme }: { theme: Theme }) => ({
          '&.Mui-focusVisible': { outline: focusRing(theme), outlineOffset: 2 },
        }),
      },
    },
    // A ring that also grows and shrinks has the whole page painted anew sixty times a second.
    MuiCircularProgress: { defaultProps: { disableShrink: true } },
    // It hands its own wish down to its buttons.
    MuiButtonGroup: { defaultProps: { disableRipple: true } },
    RaSkipNavigationButton: {
      styleOverrides: { root: ({ theme }: { theme: Theme }) => ({ color: theme.palette.text.primary }) },
    },
    // Half as strong as other texts, its own are hard to read.
    RaNotFound: {
      styleOverrides: {
        root: ({ theme }: { theme: Theme }) => ({
          '& .RaNotFound-message': { opacity: 1, color: theme.palette.text.secondary },
        }),
      },
    },
    RaToolbar: { styleOverrides: { root: { backgroundColor: 'transparent', boxShadow: 'none' } } },
    MuiToolbar: {
      styleOverrides: {
        root: ({ theme }: { theme: Theme }) => ({ [theme.breakpoints.up('sm')]: { minHeight: 70 } }),
      },
    },
    // Without its scrollbar the page would jump whenever a menu opens.
    MuiModal: {
      defaultProps: { disableScrollLock: true },
      styleOverrides: {
        // While it fades, the next click is already meant for what lies below it.
        root: ({ ownerState }: { ownerState: { open: boolean } }) =>
          !ownerState.open && { pointerEvents: 'none' },
      },
    },
    // And so is the next Escape.
    MuiDialog: { defaultProps: { closeAfterTransition: false } },
    MuiDrawer: { defaultProps: { ModalProps: { closeAfterTransition: false } } },
    // What grows as it comes moves its rows away from a quick hand.
    MuiPopover: { defaultProps: { disableScrollLock: true, slots: { transition: Fade } } },
    // As high above the page as every other list that opens.
    MuiAutocomplete: { defaultProps: { slotProps: { paper: { elevation: 8 } } } },
    // The buttons end where the text above them ends.
    MuiDialogActions: { styleOverrides: { root: { padding: '8px 24px 20px' } } },
    // Its left edge, so that it has one in every row when its buttons wrap.
    MuiToggleButtonGroup: {
      styleOverrides: {
        root: ({ theme }: { theme: Theme }) => ({ borderLeft: `1px solid ${theme.palette.divider}` }),
        firstButton: { borderLeft: 0 },
      },
    },
    // What a stranger's text or a service says may be long, and the page below is still to be reached.
    MuiSnackbarContent: {
      styleOverrides: { message: { maxHeight: '30vh', overflowY: 'auto', overflowWrap: 'anywhere' } },
    },
    RaNotification: {
      styleOverrides: {
        root: ({ theme }: { theme: Theme }) => ({
          // What went well is told in passing: small, in the corner, and no obstacle for the mouse.
          '&:not(:has(.RaNotification-error, .RaNotification-warning, button))': {
            left: 16,
            right: 'auto',
            bottom: 12,
            transform: 'none',
            pointerEvents: 'none',
            '& .MuiSnackbarContent-root': {
              minWidth: 0,
              padding: '0 12px',
              border: `1px solid ${theme.palette.divider}`,
              color: theme.palette.text.secondary,
              backgroundColor: theme.palette.background.paper,
              fontSize: '0.8rem',
              boxShadow: 'none',
            },
          },
        }),
      },
    },
    // It comes to who waits for it, and never takes a click from what it lies on.
    MuiTooltip: { defaultProps: { enterDelay: 500, enterNextDelay: 300, disableInteractive: true } },
    MuiTextField: { defaultProps: { variant: 'outlined' } },
    MuiFormControl: { defaultProps: { variant: 'outlined' } },
    MuiFormLabel: {
      styleOverrides: {
        root: ({ theme }: { theme: Theme }) => ({
          display: 'block',
          color: theme.palette.text.secondary,
          fontWeight: 500,
          textTransform: 'uppercase',
          fontSize: '0.75rem',
        }),
      },
    },
    // A heading that stuck to a menu's edge would need the menu's own shade behind it.
    MuiListSubheader: {
      defaultProps: { disableSticky: true },
      styleOverrides: { root: { backgroundColor: 'transparent' } },
    },
    MuiMenuItem: {
      styleOverrides: { root: { fontSize: '0.875rem', '&.Mui-focusVisible': { outlineOffset: -2 } } },
    },
    MuiButton: {
      defaultProps: { disableElevation: true },
      styleOverrides: {
        root: {
          height: 40,
          minWidth: 40,
          fontSize: '0.85rem',
          textTransform: 'none',
          [button]: { borderRadius: 20 },
          '&.icon-only .MuiButton-startIcon': { marginRight: 0 },
        },
      },
    },
    // What reaches beyond a switch is cut off.
    MuiSwitch: { styleOverrides: { switchBase: { '&.Mui-focusVisible': { outlineOffset: -2 } } } },
    MuiIconButton: {
      styleOverrides: {
        sizeMedium: { width: 40, height: 40 },
        sizeSmall: { width: 32, height: 32, '&.Mui-focusVisible': { outlineOffset: -2 } },
      },
    },
  },
});

/** What both themes share but for its colours, which come from the theme itself. */
const barsAndTabs = {
  MuiAppBar: {
    styleOverrides: {
      root: ({ theme }: { theme: Theme }) => ({ borderBottom: `1px solid ${theme.palette.divider}` }),
    },
  },
  MuiTabs: {
    styleOverrides: {
      root: ({ theme }: { theme: Theme }) => ({
        color: 'inherit',
        minHeight: 40,
        borderBottom: `1px solid ${theme.palette.divider}`,
      }),
      indicator: ({ theme }: { theme: Theme }) => ({ backgroundColor: theme.palette.primary.light }),
    },
  },
  MuiTab: {
    styleOverrides: {
      root: ({ theme }: { theme: Theme }) => ({
        minHeight: 40,
        '&.Mui-selected': { color: theme.palette.text.primary },
        '&:hover': { backgroundColor: theme.palette.action.hover },
        // The row of the tabs cuts off what reaches beyond them.
        '&.Mui-focusVisible': { outlineOffset: -2 },
      }),
    },
  },
};

/** The gap in an outline is measured by a hidden copy of the label: it is written in the same letters. */
const outlineGap = { '& legend': { textTransform: 'uppercase', fontWeight: 600 } };

const inputLabel = (color: string) => ({
  styleOverrides: {
    root: {
      textTransform: 'uppercase',
      fontWeight: 600,
      fontSize: '1rem',
      color,
      '&.Mui-focused:not(.Mui-error)': { color },
    },
  },
});

/** All stand on amber, where the blue of a hint would look like a mistake. */
const alert = (color: string, opacity: number) => ({
  styleOverrides: {
    root: ({ theme: { palette } }: { theme: Theme }) => ({
      backgroundColor: alpha(color, opacity),
      color: palette.text.primary,
      flexWrap: 'wrap',
      '&.MuiAlert-colorInfo .MuiAlert-icon': { color: 'inherit' },
    }),
    // Beside long buttons in a narrow place there would be no room for the text: they go below it.
    message: { flex: '1 1 min(12rem, 100% - 3rem)' },
    action: {
      '&:has(.MuiButton-root)': { alignItems: 'center', paddingTop: 0 },
      '& .MuiButton-root': { whiteSpace: 'nowrap' },
    },
  },
});

export const lightTheme = deepmerge<RaThemeOptions>(baseTheme, {
  palette: {
    mode: 'light',
    primary: {
      light: neutralColors[700],
      main: neutralColors[800],
      dark: neutralColors[900],
      contrastText: '#ffffff',
    },
    // White letters on orange are hard to read.
    warning: {
      light: warningScale[500],
      main: '#ed6c02',
      dark: warningScale[900],
      contrastText: neutralColors[900],
    },
    text: { disabled: neutralColors[700] },
    custom: {
      beatBlockBackground: {
        main: neutralColors[100],
        light: neutralColors[200],
        lighter: neutralColors[300],
      },
      loreBlockBackground: { main: slate[100], light: slate[700], lighter: slate[400] },
      highlights: highlights(200, 900),
    },
  },
  components: {
    ...barsAndTabs,
    MuiToggleButton: {
      styleOverrides: { root: ({ theme }: { theme: Theme }) => ({ color: theme.palette.text.secondary }) },
    },
    MuiAlert: alert(amber[500], 0.25),
    MuiInputLabel: inputLabel(neutralColors[800]),
    MuiInputBase: { styleOverrides: { root: { color: slate[900] } } },
    MuiOutlinedInput: {
      styleOverrides: {
        root: {
          ...outlineGap,
          '&:hover:not(.Mui-focused):not(.Mui-error) .MuiOutlinedInput-notchedOutline': {
            borderColor: neutralColors[700],
          },
        },
      },
    },
    MuiButton: {
      styleOverrides: {
        outlined: {
          borderColor: neutralColors[400],
          backgroundColor: '#ffffff',
          color: neutralColors[800],
          '&:hover': { backgroundColor: neutralColors[200], borderColor: neutralColors[400] },
        },
        text: ({ theme }: { theme: Theme }) => ({
          [button]: {
            color: theme.palette.text.secondary,
            '&:hover': { backgroundColor: neutralColors[300] },
          },
        }),
        contained: {
          [button]: {
            backgroundColor: neutralColors[800],
            color: '#ffffff',
            '&:hover': { backgroundColor: neutralColors[900] },
          },
        },
      },
    },
  },
});

/** On a dark page the primary colour carries text; what is itself drawn in it takes a lighter step to be seen. */
const drawnInPrimary = { '&.MuiButton-colorPrimary:not(.Mui-disabled)': { color: darkScale[300] } };
const markedInPrimary = { styleOverrides: { colorPrimary: { '&.Mui-checked': { color: darkScale[300] } } } };

/** The brighter shade of what lies high above the page would leave its small texts too little contrast. */
const asDarkAsThePage = { styleOverrides: { paper: { backgroundImage: 'none' } } };
/** Menus and cards stand out from the page, as far as their small texts allow. */
const raised = { '--ground': '#353535', backgroundColor: 'var(--ground)', backgroundImage: 'none' };

export const darkTheme = deepmerge<RaThemeOptions>(baseTheme, {
  palette: {
    mode: 'dark',
    primary: {
      light: darkScale[400],
      main: darkScale[700],
      dark: darkScale[600],
      contrastText: darkScale[50],
    },
    secondary: { light: '#6ec6ff', main: blue[800], contrastText: darkScale[50] },
    background: { default: neutralColors[900], paper: neutralColors[800] },
    warning: { main: warningScale[100], light: warningScale[400], dark: pink[900], contrastText: pink[900] },
    error: { main: '#f87171', contrastText: neutralColors[900] },
    text: { secondary: darkScale[300], disabled: darkScale[700] },
    custom: {
      beatBlockBackground: {
        main: alpha(slate[900], 0.5),
        light: alpha(slate[700], 0.2),
        lighter: slate[700],
      },
      loreBlockBackground: { main: alpha(stone[700], 0.5), light: stone[300], lighter: stone[600] },
      highlights: highlights('A200', 100),
    },
  },
  components: {
    ...barsAndTabs,
    MuiAlert: alert(amber[600], 0.4),
    MuiDialog: asDarkAsThePage,
    MuiDrawer: asDarkAsThePage,
    MuiPaper: {
      // With the colour of its ground, the label of a field covers the outline.
      styleOverrides: {
        root: { '--ground': neutralColors[800] },
        elevation6: raised,
        elevation8: raised,
      },
    },
    MuiToggleButton: {
      styleOverrides: {
        root: {
          '&.Mui-selected': { color: darkScale[900], backgroundColor: darkScale[300] },
          '&.Mui-selected:hover': { backgroundColor: darkScale[100] },
        },
      },
    },
    MuiInputLabel: deepmerge(inputLabel(darkScale[400]), {
      styleOverrides: {
        // It stands half on the shade of its field, which the outline's gap does not open.
        outlined: {
          '&.MuiInputLabel-shrink': {
            marginLeft: -4,
            padding: '0 5px',
            backgroundColor: `var(--ground, ${neutralColors[800]})`,
          },
        },
      },
    }),
    MuiInputBase: {
      styleOverrides: {
        root: { color: slate[100] },
        // What cannot be changed can still be read.
        input: { '&.Mui-disabled': { WebkitTextFillColor: darkScale[300] } },
      },
    },
    MuiOutlinedInput: {
      styleOverrides: {
        root: {
          ...outlineGap,
          backgroundColor: alpha(darkScale[800], 0.5),
          '&:hover': { backgroundColor: darkScale.A700 },
          '& .MuiOutlinedInput-notchedOutline': { borderColor: darkScale[800] },
          '&:hover:not(.Mui-focused):not(.Mui-error) .MuiOutlinedInput-notchedOutline': {
            borderColor: darkScale[700],
          },
          '&.Mui-focused:not(.Mui-error) .MuiOutlinedInput-notchedOutline': { borderColor: darkScale[300] },
        },
      },
    },
    MuiButton: {
      styleOverrides: {
        outlined: {
          backgroundColor: alpha(darkScale[800], 0.5),
          color: darkScale[300],
          borderColor: darkScale[700],
          '&:hover': { backgroundColor: darkScale[700], borderColor: darkScale[700] },
          '&:hover, &:hover .MuiTypography-root': { color: darkScale[50] },
        },
        text: {
          ...drawnInPrimary,
          [button]: {
            color: darkScale[400],
            '&:hover': { backgroundColor: darkScale.A700, color: darkScale[100] },
          },
        },
        contained: {
          [button]: {
            backgroundColor: darkScale[800],
            color: '#ffffff',
            '&:hover': { backgroundColor: darkScale[700] },
          },
        },
      },
    },
    MuiCheckbox: markedInPrimary,
    MuiRadio: markedInPrimary,
    MuiSwitch: {
      styleOverrides: {
        colorPrimary: {
          '&.Mui-checked': {
            color: darkScale[300],
            '& + .MuiSwitch-track': { backgroundColor: darkScale[400] },
          },
        },
      },
    },
    MuiLink: { styleOverrides: { root: { color: darkScale[300] } } },
    MuiCircularProgress: { styleOverrides: { colorPrimary: { color: darkScale[400] } } },
  },
});
