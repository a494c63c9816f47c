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

/** The colours of the editor's blocks and marks, in `theme.palette.custom`. */
interface EditorColors {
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

/** The highlight colours: a pale background with dark text, or a translucent one with pale text. */
function highlights(background: 200 | 'A200', text: 900 | 100): EditorColors['highlights'] {
  const entries = Object.entries(highlightScales).map(([name, scale]) => [
    name,
    { backgroundColor: scale[background], color: scale[text] },
  ]);
  return Object.fromEntries(entries);
}

const fontFamily = 'Roboto, Helvetica, Arial, sans-serif';
const navButton = '&.main-nav-button';
const focusRing = (theme: Theme) => `2px solid ${theme.palette.primary.light}`;

type Style = object | ((theme: Theme) => object);

/** The styles of a component, by the names that the library gives its elements. */
const styles = (elements: Record<string, Style>) => ({
  styleOverrides: Object.fromEntries(
    Object.entries(elements).map(([name, style]) => [
      name,
      style instanceof Function ? ({ theme }: { theme: Theme }) => style(theme) : style,
    ]),
  ),
});
const root = (style: Style) => styles({ root: style });

const baseTheme = deepmerge<RaThemeOptions>(defaultTheme, {
  typography: { fontFamily, button: { textTransform: 'none' } },
  components: {
    MuiCssBaseline: {
      styleOverrides: (theme: Theme) => ({
        // Without this, the page would move sideways when it grows longer than the window and gets a scrollbar.
        html: { scrollbarGutter: 'stable' },
        ':focus-visible': { outline: focusRing(theme), outlineOffset: 2 },
        '.ProseMirror:focus-visible, input:focus-visible, textarea:focus-visible': { outline: 'none' },
        // A dialog has the focus itself only until the first Tab.
        '.MuiDialog-container:focus-visible, .MuiDialog-paper:focus-visible': { outline: 'none' },
        // Only the writer's texts and error messages can be selected and copied.
        body: { scrollbarColor: `${theme.palette.action.disabled} transparent`, userSelect: 'none' },
        '.ProseMirror, [role=alert]': { userSelect: 'text' },
        img: { WebkitUserDrag: 'none' },
        // The browser draws this button in blue.
        '::-webkit-search-cancel-button': { filter: 'grayscale(1)' },
      }),
    },
    // By default, screen readers would read subtitles as headings.
    MuiTypography: { defaultProps: { variantMapping: { subtitle1: 'p', subtitle2: 'p' } } },
    MuiButtonBase: {
      // A button without ripples would still keep each event of a pointer that leaves it, for a ripple that never comes.
      defaultProps: { disableRipple: true, disableTouchRipple: true },
      ...styles({
        root: (theme) => ({
          '&.Mui-focusVisible': { outline: focusRing(theme), outlineOffset: 2 },
        }),
      }),
    },
    // The shrinking animation would repaint the whole page sixty times a second.
    MuiCircularProgress: { defaultProps: { disableShrink: true } },
    // A group overrides the ripple setting of its buttons.
    MuiButtonGroup: { defaultProps: { disableRipple: true } },
    RaSkipNavigationButton: root((theme) => ({ color: theme.palette.text.primary })),
    // The message is half transparent by default, which is hard to read.
    RaNotFound: root((theme) => ({
      '& .RaNotFound-message': { opacity: 1, color: theme.palette.text.secondary },
    })),
    RaToolbar: root({ backgroundColor: 'transparent', boxShadow: 'none' }),
    MuiToolbar: root((theme) => ({ [theme.breakpoints.up('sm')]: { minHeight: 70 } })),
    // The scroll lock would remove the scrollbar, and the page would jump whenever a menu opens.
    MuiModal: {
      defaultProps: { disableScrollLock: true },
      styleOverrides: {
        // A click while the dialog fades out is meant for the page below it.
        root: ({ ownerState }: { ownerState: { open: boolean } }) =>
          !ownerState.open && { pointerEvents: 'none' },
      },
    },
    // An Escape while the dialog fades out is meant for the page too.
    MuiDialog: { defaultProps: { closeAfterTransition: false } },
    MuiDrawer: { defaultProps: { ModalProps: { closeAfterTransition: false } } },
    // The default transition grows the menu, which moves its rows away from the pointer.
    MuiPopover: { defaultProps: { disableScrollLock: true, slots: { transition: Fade } } },
    // The same elevation as menus.
    MuiAutocomplete: { defaultProps: { slotProps: { paper: { elevation: 8 } } } },
    // Aligns the buttons with the text above them.
    MuiDialogActions: root({ padding: '8px 24px 20px' }),
    // The group has the left border instead of the first button, so that every row has one when the buttons wrap.
    MuiToggleButtonGroup: styles({
      root: (theme) => ({ borderLeft: `1px solid ${theme.palette.divider}` }),
      firstButton: { borderLeft: 0 },
    }),
    // Messages of services may be long. They must not cover the page.
    MuiSnackbarContent: styles({
      message: { maxHeight: '30vh', overflowY: 'auto', overflowWrap: 'anywhere' },
    }),
    RaNotification: root((theme) => ({
      // Messages about success are small, in the corner, and let clicks through.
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
    })),
    // A tooltip appears only after a pause of the pointer, and lets clicks through.
    MuiTooltip: { defaultProps: { enterDelay: 500, enterNextDelay: 300, disableInteractive: true } },
    // Each new field would add a style sheet that detects filled-in passwords. The browser then matches all styles again.
    MuiInputBase: {
      defaultProps: { disableInjectingGlobalStyles: true },
      ...styles({ input: { textOverflow: 'ellipsis' } }),
    },
    MuiTextField: { defaultProps: { variant: 'outlined' } },
    MuiFormLabel: root((theme) => ({
      display: 'block',
      color: theme.palette.text.secondary,
      fontWeight: 500,
      textTransform: 'uppercase',
      fontSize: '0.75rem',
    })),
    MuiListSubheader: {
      // A sticky heading would need the background colour of its menu.
      defaultProps: { disableSticky: true },
      ...styles({
        root: {
          backgroundColor: 'transparent',
          // Some headings are names that the writer has chosen. The lines of a long one would stand far apart.
          overflow: 'hidden',
          textOverflow: 'ellipsis',
          whiteSpace: 'nowrap',
        },
      }),
    },
    MuiMenuItem: root((theme) => ({
      fontSize: '0.875rem',
      '&.Mui-focusVisible': { outlineOffset: -2 },
      // The lighter background of these items leaves small grey text too little contrast in the dark theme.
      '&:is(.Mui-focusVisible, .Mui-selected) .MuiTypography-root': { color: theme.palette.text.primary },
    })),
    MuiButton: {
      defaultProps: { disableElevation: true },
      ...styles({
        root: {
          height: 40,
          minWidth: 40,
          fontSize: '0.85rem',
          [navButton]: { borderRadius: 20 },
          '&.icon-only .MuiButton-startIcon': { marginRight: 0 },
        },
      }),
    },
    MuiAppBar: root((theme) => ({ borderBottom: `1px solid ${theme.palette.divider}` })),
    MuiTabs: styles({
      root: (theme) => ({
        color: 'inherit',
        minHeight: 40,
        borderBottom: `1px solid ${theme.palette.divider}`,
      }),
      indicator: (theme) => ({ backgroundColor: theme.palette.primary.light }),
    }),
    MuiTab: root((theme) => ({
      minHeight: 40,
      '&.Mui-selected': { color: theme.palette.text.primary },
      '&:hover': { backgroundColor: theme.palette.action.hover },
      // The row of tabs clips its content, so the outline is drawn inside.
      '&.Mui-focusVisible': { outlineOffset: -2 },
    })),
    // A label stands above its field, as in forms. By default it interrupts the outline, half inside the field.
    MuiFormControl: {
      defaultProps: { variant: 'outlined' },
      // As padding, this room is kept in a stack, which sets the margins of its children.
      ...root({ '&:where(:has(> .MuiInputLabel-outlined:not(:empty)))': { marginTop: 0, paddingTop: 20 } }),
    },
    MuiInputLabel: { defaultProps: { shrink: true } },
    MuiOutlinedInput: styles({ notchedOutline: { top: 0, '& legend': { display: 'none' } } }),
    // A switch clips its content, so the outline is drawn inside.
    MuiSwitch: styles({ switchBase: { '&.Mui-focusVisible': { outlineOffset: -2 } } }),
    MuiIconButton: styles({
      sizeMedium: { width: 40, height: 40 },
      sizeSmall: { width: 32, height: 32, '&.Mui-focusVisible': { outlineOffset: -2 } },
    }),
  },
});

const inputLabel = (color: string) =>
  styles({
    root: {
      textTransform: 'uppercase',
      fontWeight: 600,
      fontSize: '1rem',
      color,
      '&.Mui-focused:not(.Mui-error), &.Mui-disabled': { color },
      '&.MuiInputLabel-outlined.MuiInputLabel-shrink': { transform: 'translate(0, 1px) scale(0.75)' },
    },
  });

/** The style of alerts. All have an amber background, on which the blue icon of a hint would look wrong. */
const alert = (color: string, opacity: number) =>
  styles({
    root: ({ palette }) => ({
      backgroundColor: alpha(color, opacity),
      color: palette.text.primary,
      flexWrap: 'wrap',
      '&.MuiAlert-colorInfo .MuiAlert-icon': { color: 'inherit' },
    }),
    // In a narrow place, long buttons move below the text.
    message: { flex: '1 1 min(12rem, 100% - 3rem)' },
    action: {
      '&:has(.MuiButton-root)': { alignItems: 'center', paddingTop: 0 },
      '& .MuiButton-root': { whiteSpace: 'nowrap' },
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
    // White text on orange would be hard to read.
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
    MuiToggleButton: root((theme) => ({ color: theme.palette.text.secondary })),
    MuiAlert: alert(amber[500], 0.25),
    MuiInputLabel: inputLabel(neutralColors[800]),
    MuiInputBase: root({ color: slate[900] }),
    MuiOutlinedInput: root({
      '&:hover:not(.Mui-focused):not(.Mui-error) .MuiOutlinedInput-notchedOutline': {
        borderColor: neutralColors[700],
      },
    }),
    MuiButton: styles({
      outlined: {
        borderColor: neutralColors[400],
        backgroundColor: '#ffffff',
        color: neutralColors[800],
        '&:hover': { backgroundColor: neutralColors[200], borderColor: neutralColors[400] },
      },
      text: (theme) => ({
        [navButton]: {
          color: theme.palette.text.secondary,
          '&:hover': { backgroundColor: neutralColors[300] },
        },
      }),
      contained: {
        [navButton]: {
          backgroundColor: neutralColors[800],
          color: '#ffffff',
          '&:hover': { backgroundColor: neutralColors[900] },
        },
      },
    }),
  },
});

/** On a dark page, the primary colour is a dark background. Text and marks in this colour need a lighter shade. */
const drawnInPrimary = { '&.MuiButton-colorPrimary:not(.Mui-disabled)': { color: darkScale[300] } };
const markedInPrimary = styles({ colorPrimary: { '&.Mui-checked': { color: darkScale[300] } } });

/** Removes the lighter shade of elevated surfaces, on which small text would have too little contrast. */
const asDarkAsThePage = styles({ paper: { backgroundImage: 'none' } });
/** The background of menus and cards. It is as light as the contrast of small text allows. */
const raised = {
  backgroundColor: '#353535',
  backgroundImage: 'none',
  // Buttons and labels in their usual colours would have too little contrast here.
  '& .MuiButton-outlined:not(:hover)': { backgroundColor: 'transparent' },
  '& .MuiInputLabel-root:not(.Mui-error)': { color: darkScale[300] },
};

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
    error: { main: '#fa7a7a', contrastText: neutralColors[900] },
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
    MuiAlert: alert(amber[600], 0.4),
    MuiDialog: asDarkAsThePage,
    MuiDrawer: asDarkAsThePage,
    MuiPaper: {
      styleOverrides: { elevation6: raised, elevation8: raised },
    },
    MuiToggleButton: root({
      '&.Mui-selected': { color: darkScale[900], backgroundColor: darkScale[300] },
      '&.Mui-selected:hover': { backgroundColor: darkScale[100] },
    }),
    MuiInputLabel: inputLabel(darkScale[400]),
    MuiInputBase: styles({
      root: { color: slate[100] },
      // The default colour of disabled text is too dark to read.
      input: { '&.Mui-disabled': { WebkitTextFillColor: darkScale[300] } },
    }),
    MuiOutlinedInput: root({
      backgroundColor: alpha(darkScale[800], 0.5),
      '&:hover:not(.Mui-focused)': { backgroundColor: darkScale.A700 },
      '& .MuiOutlinedInput-notchedOutline': { borderColor: darkScale[800] },
      '&:hover:not(.Mui-focused):not(.Mui-error) .MuiOutlinedInput-notchedOutline': {
        borderColor: darkScale[700],
      },
      '&.Mui-focused:not(.Mui-error) .MuiOutlinedInput-notchedOutline': { borderColor: darkScale[300] },
    }),
    MuiButton: styles({
      outlined: {
        backgroundColor: alpha(darkScale[800], 0.5),
        color: darkScale[300],
        borderColor: darkScale[700],
        '&:hover': { backgroundColor: darkScale[700], borderColor: darkScale[700] },
        '&:hover, &:hover .MuiTypography-root': { color: darkScale[50] },
      },
      text: {
        ...drawnInPrimary,
        [navButton]: {
          color: darkScale[400],
          '&:hover': { backgroundColor: darkScale.A700, color: darkScale[100] },
        },
      },
      contained: {
        [navButton]: {
          backgroundColor: darkScale[800],
          color: '#ffffff',
          '&:hover': { backgroundColor: darkScale[700] },
        },
      },
    }),
    MuiCheckbox: markedInPrimary,
    MuiRadio: markedInPrimary,
    MuiSwitch: styles({
      colorPrimary: {
        '&.Mui-checked': {
          color: darkScale[300],
          '& + .MuiSwitch-track': { backgroundColor: darkScale[400] },
        },
      },
    }),
    MuiLink: root({ color: darkScale[300] }),
    MuiCircularProgress: styles({ colorPrimary: { color: darkScale[400] } }),
  },
});
